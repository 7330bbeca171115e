#pragma once
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

class QLocalServer;
class QLocalSocket;
class QString;

// One running program per user. A second start hands its file to the first and ends.
class CInstance
{
public:
    CInstance();
    ~CInstance();

    // Returns true if this is the only instance. Otherwise the running instance has taken over the
    // files (or, without any, comes to the front). While that instance is busy, this waits for it.
    bool Claim(const std::vector<std::string>& files);
    // Returns the next request of a later start: an absolute path to open, or an empty one to come
    // to the front.
    std::optional<std::string> TakeRequest();

private:
    // The function reads what a later start has sent, and returns false while that is not yet whole.
    void Listen(const QString& socket, std::function<bool(QLocalSocket&)> take);

    std::vector<std::unique_ptr<QLocalServer>> m_servers;
    std::deque<std::string> m_requests;
};
