#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "core/src/config/Configuration.h"
#include "core/src/core/QuillmarkCore.h"
#include "core/src/logging/ILogTarget.h"
#include "core/src/vocabulary/ApplicationContext.h"
#include "platform/Files.h"
#include "tests/lab/Lab.h"

struct Recorder : ILogTarget {
    std::vector<wxString> messages;
    void Initialize(IEngineHost*) override {}
    void LogEvent(event::Severity, event::Module, const wxString&, const wxString& message) override {
        messages.push_back(message);
    }
    std::vector<wxString> Take() { return std::exchange(messages, {}); }
};

// A colleague with rights to the folder, who acts when he sees an event.
struct Colleague : ILogTarget {
    wxString event;
    std::function<void()> act;
    void Initialize(IEngineHost*) override {}
    void LogEvent(event::Severity, event::Module, const wxString&, const wxString& message) override {
        if (message == event) act();
    }
};

// The configuration in force, to be changed by a test.
inline Quillmark::Configuration::CConfiguration& Settings(const QuillmarkCore& core) {
    return const_cast<Quillmark::Configuration::CConfiguration&>(*core.GetConfig());
}

// A core with a home of its own and the lab's certificates: rsa, p256 and others, one of them expired.
class Core : public testing::Test {
protected:
    Core() {
        lab::get();
        char folder[] = "/tmp/core.XXXXXX";
        m_home = mkdtemp(folder);
        m_context.emplace("App", "1.0", m_home.string());
        m_context->SetRessourcePath("resources/");
        m_core = std::make_unique<QuillmarkCore>(&*m_context);
        m_core->RegisterEventLogger(&m_events);
    }
    ~Core() override {
        m_core.reset();
        std::filesystem::remove_all(m_home);
    }

    void StartApp(const std::string& sections = "") {
        const std::string text = "<configuration><core><cspmode>WINDOWS_CERTSTORE</cspmode>" + sections +
                                 "</core></configuration>";
        ASSERT_TRUE(platform::writeFile(m_home / "config2.xml", platform::bytesOf(text)));
        m_core->StartApp(true);
    }

    platform::Path m_home;
    std::optional<ApplicationContext> m_context;
    Recorder m_events;
    std::unique_ptr<QuillmarkCore> m_core;
};
