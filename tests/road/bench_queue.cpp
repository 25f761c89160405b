// Small documents a second, from a folder and from a queue in a PostgreSQL database. The queue is to reach 80
// % of the folder.

#include <benchmark/benchmark.h>
#include <signal.h>

#include <thread>

#include "tests/lab/Server.h"
#include "tests/lab/TaskQueue.h"

namespace {

constexpr int documents = 2000;

// Five digits for each number, and the same names that the INSERT in queue() puts together.
std::string name(int number) {
    return std::to_string(10000 + number) + ".pdf";
}

// From the first that is done to the last.
template <class Count>
void measure(benchmark::State& state, const Count& done) {
    const auto wait = [&](int number) {
        while (done() < number) std::this_thread::sleep_for(std::chrono::milliseconds(20));
        return std::chrono::steady_clock::now();
    };
    // The first finished document ends the start-up, which is not measured. Several may be done by
    // then, so they are counted again and left out: with 5 done at the start, 1995 are divided by
    // the time.
    wait(1);
    const int before = done();
    const auto begin = std::chrono::steady_clock::now();
    const std::chrono::duration<double> spent = wait(documents) - begin;
    state.counters["documents_per_second"] = (documents - before) / spent.count();
}

void folder(benchmark::State& state) {
    for (auto _ : state) {
        lab::Server server;
        for (int i = 0; i < documents; ++i) server.drop(name(i), lab::onePagePdf("page"));
        server.start();
        measure(state, [&] { return int(server.files("out").size()); });
    }
}

void queue(benchmark::State& state) {
    const lab::Postgres postgres;
    for (auto _ : state) {
        // The tag is replaced by the settings and itself, which puts the settings in front of it.
        lab::Server server({{"FILESTORE", "SOAP"},
                            {"<filestoreengine>",
                             lab::TaskQueue::settings(postgres, state.range(0)) + "<filestoreengine>"}});
        const lab::TaskQueue tasks(postgres, server.path("in"));
        for (int i = 0; i < documents; ++i) server.drop(name(i), lab::onePagePdf("page"));
        // The files are there before their rows, and the rows before the server starts, so no task
        // is met without its document. generate_series() includes its end, hence the minus one.
        postgres.sql(
            "INSERT INTO tasks (id, engineid, statusid, localfilename) SELECT i, 7, 2, "
            "(10000 + i) || '.pdf' FROM generate_series(0, " +
            std::to_string(documents - 1) + ") i");
        server.start();
        measure(state, [&] { return tasks.count(6); });
    }
}

}

BENCHMARK(folder)->Iterations(1);
BENCHMARK(queue)->Arg(false)->Arg(true)->Iterations(1);  // whether several servers may share it
BENCHMARK_MAIN();
