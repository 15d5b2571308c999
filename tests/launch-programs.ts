import { launchProgramsBeside } from '../base/node/program-launcher';

// The process of a test is a large one, too.
launchProgramsBeside(String(process.env.PROGRAM_LAUNCHER));
