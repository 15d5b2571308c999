import { runProgramsThroughLauncher } from '../base/node/program-launcher';

// Starts programs through the launcher, because that is faster from a large process, such as the one of a test.
runProgramsThroughLauncher(String(process.env.PROGRAM_LAUNCHER));
