import { enableProgramLauncher } from '../base/node/program-launcher';

// The process of a test is a large one, too.
enableProgramLauncher(String(process.env.PROGRAM_LAUNCHER));
