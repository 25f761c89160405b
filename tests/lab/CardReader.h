// The system's card service with two readers, for this test program and the servers that it starts, and the
// cards that a test puts into them.
#pragma once

#include <filesystem>
#include <memory>
#include <thread>

#include "tests/lab/VirtualCard.h"

namespace lab {

class CardReader {
public:
    CardReader();
    ~CardReader();
    CardReader(const CardReader&) = delete;

    // Return when programs see the change.
    void insert(std::shared_ptr<VirtualCard>, int reader = 0);
    void remove(int reader = 0);
    // The service takes requests and doesn't answer.
    void freeze(bool frozen);

private:
    void waitFor(int reader, bool isPresent) const;
    void speak(std::stop_token, VirtualCard&, int reader) const;

    std::filesystem::path m_folder;
    int m_process = 0, m_port = 0;
    std::jthread m_cards[2];
};

}
