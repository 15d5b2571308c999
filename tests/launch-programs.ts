import { runProgramsThroughLauncher } from '../base/node/program-launcher';

// The process of a test is a large one, too.
runProgramsThroughLauncher(String(process.env.PROGRAM_LAUNCHER));
