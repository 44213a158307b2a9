#include "Plugins/Services/Foxglove/CWebServiceHandler.h"
#include "Plugins/Services/Foxglove/MD5.h"
#include "Plugins/Services/Foxglove/RestCallRecords.h"

#include <gtest/gtest.h>

#include <memory>
#include <stdexcept>
#include <string>
#include <tuple>
#include <vector>

namespace {

std::string text(const TextSerializablePtr& object) {
    CJSONSerializer serializer;
    object->serialize(serializer);
    return serializer.write();
}

template <typename T>
std::string resultOf(T result) {
    const std::string answer = text(makeResponse(REST_TYPE_STRING, std::move(result), ""));
    const size_t from = answer.find("\"Result\":");
    return from == answer.npos ? "none" : answer.substr(from + 9, answer.rfind(",\"Type\"") - from - 9);
}

TEST(RestAnswer, EnvelopeHoldsThePayloadOrTheErrorAlone) {
    EXPECT_EQ(text(makeResponse(REST_TYPE_BOOL, true, "setAutoPresence")),
              R"({"Description":"setAutoPresence","Result":true,"Type":2,"Type_Name":"Bool","isError":false})"
              "\n");
    const auto error = std::make_shared<CRestError>(CRestError::REST_ERROR_ARGUMENT, "Invalid Parameters", 0);
    EXPECT_EQ(text(makeResponse(REST_TYPE_BOOL, true, "setAutoPresence", error)),
              R"({"Description":"","Err":{"Description":"Invalid Parameters","Error_Code":0,"Type":5},)"
              R"("Type":1,"Type_Name":"Error","isError":true})"
              "\n");

    EXPECT_EQ(resultOf(std::vector<int>{3, -1}), "[3,-1]");
    EXPECT_EQ(resultOf(std::vector<std::string>{}), R"("")");
    EXPECT_EQ(resultOf(ListTextSerializable{}), R"("")");
    EXPECT_EQ(resultOf(ListTextSerializable{error}),
              R"([{"Description":"Invalid Parameters","Error_Code":0,"Type":5}])");
    EXPECT_EQ(resultOf(std::wstring(L"ü\"")), R"("ü\"")");
    EXPECT_EQ(resultOf(TextSerializablePtr()), "none");
}

TEST(RestAnswer, IdsAreDigests) {
    EXPECT_EQ(md5(std::string("message digest")), "f96b697d7cb7938d525a2f31aaf161d0");
    EXPECT_EQ(md5(std::wstring(L"message digest")), L"f96b697d7cb7938d525a2f31aaf161d0");
}

TEST(RestAnswer, PreflightsAndCallbacks) {
    const auto header = [](const Http::Response& response, const std::string& name) -> std::string {
        for (const auto& [key, value] : response.headers) {
            if (key == name) return value;
        }
        return "none";
    };
    Http::Connection connection;
    Http::Request request{"GET", "/", {}, {{"Callback", "cb"}}};
    CWebServiceHandler::sendResponse(request, connection, "{}");
    auto answer = connection.takeAnswer();
    EXPECT_EQ(answer->body, "cb({})");
    EXPECT_EQ(header(*answer, "Access-Control-Allow-Origin"), "");
    EXPECT_EQ(header(*answer, "Content-Type"), "application/json; charset=utf-8");

    request = {"OPTIONS", "/", {{"origin", "https://a"}}, {}};
    CWebServiceHandler::sendResponse(request, connection, "");
    answer = connection.takeAnswer();
    EXPECT_EQ(answer->status, 204u);
    EXPECT_EQ(header(*answer, "Access-Control-Allow-Origin"), "https://a");
    EXPECT_EQ(header(*answer, "Access-Control-Allow-Methods"), "*");
    EXPECT_EQ(header(*answer, "Content-Type"), "none");
}

TEST(RestAnswer, ReadsCallsThatClientsWrite) {
    struct Case {
        const char* text;
        int result;
        const char* written;
    };
    const Case cases[] = {
        {R"({"Id":"7","ConferenceId":"-2","InConference":"TRUE"})", 0,
         R"({"ConferenceId":-2,"Id":7,"InConference":true})"},
        {R"({"Id":"7x","InConference":true})", 2, R"({"ConferenceId":0,"Id":0,"InConference":true})"},
        {R"({"Id":"","ConferenceId":"3","InConference":"yes"})", 2,
         R"({"ConferenceId":3,"Id":0,"InConference":false})"},
        {R"({"Id":"2147483648"})", 2, R"({"ConferenceId":0,"Id":0,"InConference":false})"},
        {R"({"Id":null})", 0, R"({"ConferenceId":0,"Id":0,"InConference":false})"},
        {"[]", 2, R"({"ConferenceId":0,"Id":0,"InConference":false})"},
        {"x", 2, R"({"ConferenceId":0,"Id":0,"InConference":false})"},
    };
    for (const Case& each : cases) {
        const auto call = std::make_shared<CRestCall>();
        EXPECT_EQ(call->populateCallFromJsonString(each.text), each.result) << each.text;
        EXPECT_EQ(text(call), each.written + std::string("\n")) << each.text;
    }
    EXPECT_THROW(CRestCall().populateCallFromJsonString(R"({"Id":7})"), std::runtime_error);
}

TEST(RestAnswer, ContactsKeepTheirTexts) {
    CRestContact contact;
    contact.setPhone(L"old");
    EXPECT_EQ(contact.populateContactFromJsonString(R"({"Name":"Zoë","Id":"4"})"), 0);
    EXPECT_STREQ(contact.getName(), L"Zoë");
    EXPECT_STREQ(contact.getPhone(), L"");
    EXPECT_EQ(contact.populateContactFromJsonString(R"({"Id":"four"})"), 2);
    EXPECT_EQ(contact.getID(), 4);
}

TEST(RestAnswer, CallStatesTellTheDialedKey) {
    // clang-format off
    const std::tuple<const char*, const char*, int, const char*> cases[] = {
        {"DTMFKey",  "5", 1, "5"},
        {"DTMFKey",  "#", 1, "10"},
        {"DTMFKey",  "*", 1, "11"},
        {"DTMFKey",  "A", 1, "0"},
        {"LineType", "5", 1, "0"},
        {"DTMFKey",  "5", 0, "0"},
    };
    // clang-format on
    for (const auto& [key, value, count, expected] : cases) {
        CallStateEventArgs args;
        args.callState = DTMF_KEY;
        args.actionSource = 4;
        args.callId = 9;
        setEventArgsOption(args, 0, key, value);
        args.optionCount = count;
        EXPECT_EQ(text(std::make_shared<CRestCallState>(args)),
                  R"({"Action":22,"CallId":{"ConferenceId":0,"Id":9,"InConference":false},"CallSource":"",)"
                  R"("DeviceEvent":4,"DialedKey":)" +
                      std::string(expected) + "}\n");
    }
}

} // namespace
