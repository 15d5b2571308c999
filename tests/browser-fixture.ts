/*
 * Builds the browser program with its page scripts, starts it as a separate process and hands it
 * to the tests. The page scripts must be in the folder before the program starts, because it loads
 * them from there. The caller owns the result and has to call `stop`.
 */
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import { bundlePageScriptForAgentTools } from '../scripts/build.mjs';
import { ShellProgram } from './shell-fixture';
import { buildTestProgram } from './test-program';

/** Starts the built-in browser in a separate process, where tests can call the agents' browser tools. */
export async function startBrowserProgram() {
  const folder = await buildTestProgram({
    main: 'tests/browser-program/main.ts',
    pageScripts: {
      'browser-guest': 'app/features/browser-workspace/guest/guest-script.ts',
      'page/window': 'app/shell/page/window.ts',
      'page/guest-element': 'app/shell/page/guest-element.ts',
      'page/guest': 'app/shell/page/guest.ts',
    },
  });
  await bundlePageScriptForAgentTools(folder);
  const program = await ShellProgram.start(folder, { interfaceFolder: 'guest-program' });
  // The program reports `ready` after its browser is open and it listens for commands, so an
  // earlier command could get lost.
  await program.next('ready');
  return {
    program,
    async stop() {
      // Ends the process first, because it uses the folder's files while it runs.
      await program.stop();
      await removeFolderWithRetries(folder);
    },
  };
}
