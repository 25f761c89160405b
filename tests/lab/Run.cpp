#include "tests/lab/Run.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>

namespace lab {

namespace {

std::string contents(FILE* file) {
    std::string text;
    char block[4096];
    rewind(file);
    while (size_t n = fread(block, 1, sizeof block, file)) text.append(block, n);
    fclose(file);
    return text;
}

}

Output run(const std::vector<std::string>& command) {
    FILE *out = tmpfile(), *err = tmpfile();
    if (!out || !err) return {127, "no temporary file"};
    for (FILE* file : {out, err}) fcntl(fileno(file), F_SETFD, FD_CLOEXEC);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, 0, "/dev/null", O_RDONLY, 0);
    posix_spawn_file_actions_adddup2(&actions, fileno(out), 1);
    posix_spawn_file_actions_adddup2(&actions, fileno(err), 2);
    std::vector<char*> argv;
    for (const std::string& word : command) argv.push_back(const_cast<char*>(word.c_str()));
    argv.push_back(nullptr);
    Output result;
    pid_t child = 0;
    int status = 0;
    if (posix_spawnp(&child, argv[0], &actions, nullptr, argv.data(), environ) != 0) {
        result.code = 127;
    } else if (waitpid(child, &status, 0) == child) {
        result.code = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    }
    posix_spawn_file_actions_destroy(&actions);
    result.text = contents(out) + contents(err);
    return result;
}

}
