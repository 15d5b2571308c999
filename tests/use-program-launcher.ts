import { runChildProcessesThroughLauncher } from '../base/node/program-launcher';

// Starts programs from a small separate process, because a large process, such as that of a test, starts them more
// slowly.
runChildProcessesThroughLauncher(String(process.env.PROGRAM_LAUNCHER));
