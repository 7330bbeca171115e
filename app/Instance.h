#pragma once
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <vector>

class QLocalServer;

// One running program per user. A second start hands its file to the first and ends.
class CInstance
{
public:
    CInstance();
    ~CInstance();

    // True: this is the one. False: the running one has taken over the files (or, without any, just
    // comes to the front). While that one is busy, this waits for it.
    bool Claim(const std::vector<std::string>& files);
    // What later starts asked for, one at a time: a whole path, or an empty one to come to the
    // front.
    std::optional<std::string> TakeRequest();

private:
    void Listen();

    std::string m_name;
    std::unique_ptr<QLocalServer> m_server;
    std::deque<std::string> m_requests;
};
