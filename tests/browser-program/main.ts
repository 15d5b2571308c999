/** This process runs the built-in browser for a test. The test starts the process and controls the browser. */
import { openBrowser } from './browser';

const [, , interfaceFolder = '', userDataFolder = ''] = process.argv;
const scope = await openBrowser(import.meta.dirname, interfaceFolder, userDataFolder);

process.on('message', async ({ id, command }: { id: number; command: { script: string } }) => {
  try {
    const run = new Function(...Object.keys(scope), `return (async () => { ${command.script} })()`);
    process.send?.({ kind: 'answer', id, value: await run(...Object.values(scope)) });
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error);
    process.send?.({ kind: 'answer', id, error: message });
  }
});
process.on('disconnect', () => scope.application.exit(0));
process.send?.({ kind: 'event', name: 'ready' });
