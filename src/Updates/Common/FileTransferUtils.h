#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

class IShareMounter;

namespace Corvex {

enum class FileTransferStatus : int32_t {
    Failed = 0,
    Done = 1,
    AlreadyDownloaded = 2,
    FileNotFound = 3, ///< a local file, or one on a share
    Unreachable = 4,  ///< the server or the proxy; also the HTTP answers 403 and 404
    NotStored = 5,    ///< the disk is full, or cannot be written
};

/// Nothing here keeps state. Every function blocks, and may be called from any thread.
namespace FileTransferUtils {

/// Returns the proxies to try, as "host:port". The list is never empty; an empty entry stands for a direct
/// connection.
std::vector<std::string> getProxyForURL(std::string url);

/// A source is the path of a local file, a file on a network share, or an http or https address. Redirects
/// are followed, but never from https to http. The file at `localPath` appears whole or not at all. A
/// transfer fails as soon as it exceeds `largestSize` bytes, if that is above 0, or the room on the disk.
namespace Download {

/// Gets the percentage whenever it has grown by a point. Its result is not used.
using Progress = std::function<int(double percent)>;
/// Is asked at least once a second while data are awaited; true ends the transfer as a failure.
using GiveUp = std::function<bool()>;

/// `progress`, `entityTag` and `giveUp` may be empty. `httpCode` gets the HTTP status, or 0 without an
/// answer, and `curlCode` libcurl's result. `AlreadyDownloaded` tells that the server still has what
/// `entityTag` names.
FileTransferStatus DownloadFile(const std::string& source, const std::string& localPath,
                                const Progress& progress, const std::string& entityTag, long& httpCode,
                                long& curlCode, const GiveUp& giveUp = {}, int64_t largestSize = 0);

FileTransferStatus DownloadFile(const std::string& url, const std::string& localPath, long& httpCode,
                                long& curlCode, const GiveUp& giveUp = {}, int64_t largestSize = 0);

/// Mounts the share's folder, copies the file and unmounts the folder. `DownloadFile` uses this for a file on
/// a share.
FileTransferStatus CopyFromShare(IShareMounter& mounter, std::string source, const std::string& localPath,
                                 const Progress& progress = {}, const GiveUp& giveUp = {},
                                 int64_t largestSize = 0);

} // namespace Download
} // namespace FileTransferUtils
} // namespace Corvex
