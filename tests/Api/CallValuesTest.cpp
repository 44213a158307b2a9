#include "Api/Calls/CallStateEventArgs.h"
#include "Api/Calls/Contact.h"
#include "Api/Sessions/SoftphoneTable.h"
#include "CallManager/CallIdMap.h"
#include "CallManager/Handlers/DisplayDeviceCallHandler.h"

#include <gtest/gtest.h>

#include <boost/uuid/random_generator.hpp>

#include <cstring>
#include <string>

using Corvex::CallIdMap;

namespace {

const boost::uuids::uuid kSession = boost::uuids::random_generator()();
const boost::uuids::uuid kOther = boost::uuids::random_generator()();

TEST(CallIdMap, pairsIdsPerSession) {
    CallIdMap map;
    const int32_t local = map.insertSoftphoneId(kSession, 42);
    const int32_t other = map.insertSoftphoneId(kOther, 42);
    EXPECT_GT(local, 0);
    EXPECT_NE(local, other);
    EXPECT_EQ(local, map.insertSoftphoneId(kSession, 42));
    EXPECT_EQ(42, map.getSoftphoneId(kSession, local));
    EXPECT_EQ(local, map.getMappedId(kSession, 42));
    EXPECT_EQ(-1, map.getSoftphoneId(kOther, local));
    EXPECT_EQ(-1, map.getMappedId(kSession, 43));

    EXPECT_TRUE(map.removeId(kSession, 42)) << "by the softphone's id";
    EXPECT_FALSE(map.removeId(kSession, local));
    EXPECT_EQ(-1, map.getMappedId(kSession, 42));
    EXPECT_TRUE(map.removeId(kOther, other)) << "by the local id";
    EXPECT_EQ(-1, map.getMappedId(kOther, 42));
}

/// REST clients choose ids freely; a negative one must find its call again.
TEST(CallIdMap, negativeIdsServeUnchanged) {
    CallIdMap map;
    EXPECT_EQ(-7, map.insertSoftphoneId(kSession, -7));
    EXPECT_EQ(-7, map.getMappedId(kSession, -7));
    EXPECT_EQ(-7, map.getSoftphoneId(kSession, -7));
    EXPECT_FALSE(map.removeId(kSession, -7));
}

TEST(CallStateEventArgs, optionsAreCutAndBounded) {
    CallStateEventArgs args;
    setEventArgsOption(args, 31, std::string(100, 'k'), std::string(100, 'v'));
    EXPECT_EQ(std::string(63, 'k'), args.options[31].key);
    EXPECT_EQ(std::string(63, 'v'), args.options[31].value);
    const CallStateEventArgs before = args;
    setEventArgsOption(args, 32, "key", "value");
    EXPECT_EQ(0, std::memcmp(&before, &args, sizeof args));
    EXPECT_EQ(0, args.optionCount);

    EXPECT_EQ("REJECT_CALL", CallState2String(REJECT_CALL));
    EXPECT_EQ("<undefined>=24", CallState2String(MAKE_CALL));
    EXPECT_EQ("UNANSWERED_AND_ENDED", CallState2String(UNANSWERED_AND_ENDED));
    EXPECT_EQ("<undefined>=32", CallState2String(DEVICE_CHANGED));
}

TEST(Contact, nullTextsBecomeEmpty) {
    Corvex::Contact contact;
    contact.setPhone(L"123");
    contact.setName(nullptr);
    Corvex::Contact copy(&contact);
    EXPECT_STREQ(L"123", copy.getPhone());
    EXPECT_STREQ(L"", copy.getName());
}

TEST(SoftphoneTable, namesProcessesAndIds) {
    EXPECT_EQ(L"", corvexPlugins.begin()->second);
    EXPECT_EQ(L"WebEx Teams", corvexPlugins.at(4600));
    EXPECT_EQ(3500, pluginExecutables.at(L"Communicator"));
    EXPECT_EQ(2100, pluginExecutables.at(L"communicator"));
    EXPECT_EQ(3100, pluginExecutables.at(L"CUCILync"));
    EXPECT_EQ(L"", softphoneVersions.at(4300));
    for (const auto& [name, id] : pluginExecutables)
        EXPECT_TRUE(corvexPlugins.contains(id)) << id;
    for (const auto& [id, name] : corvexPlugins)
        EXPECT_TRUE(softphoneVersions.contains(id)) << id;
}

TEST(DisplayDeviceCallHandler, knowsPluginsByDisplayId) {
    EXPECT_EQ(1, DisplayDeviceCallHandler::GetDDSoftphoneId(2100));
    EXPECT_EQ(24, DisplayDeviceCallHandler::GetDDSoftphoneId(4600));
    EXPECT_EQ(0, DisplayDeviceCallHandler::GetDDSoftphoneId(4200));
    EXPECT_EQ(0, DisplayDeviceCallHandler::GetDDSoftphoneId(0));
    EXPECT_EQ(1300, DisplayDeviceCallHandler::GetSoftphoneId(5));
    for (const int32_t unknown : {-1, 0, 7, 25})
        EXPECT_EQ(0, DisplayDeviceCallHandler::GetSoftphoneId(unknown));
}

} // namespace
