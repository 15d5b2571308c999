/** A small application for testing the code in app/shell. A test starts it, and controls it with the commands below. */
import { join } from 'node:path';
import type { ThemeSource } from '../../app/shell/system';
import type { ShellWindow } from '../../app/shell/window';
import { openShell } from '../open-shell';
import { add, emitEvents, fail, note, numbered, reverse } from './channels';

export type Command =
  | { name: 'evaluate'; script: string }
  | { name: 'load'; url: string }
  | { name: 'reload' }
  | { name: 'crash' }
  | { name: 'dialog' }
  | { name: 'cover'; isCovered: boolean }
  | { name: 'rewrite-headers'; address: string }
  | { name: 'fix-size' }
  | { name: 'theme'; source: ThemeSource }
  | { name: 'quit' };

/**
 * An answer repeats the `id` of its command, so that the test can match the two. Events have no
 * `id`, because they can occur at any time.
 */
export type Report =
  | { kind: 'answer'; id: number; value?: unknown; error?: string }
  | { kind: 'event'; name: string; detail?: unknown };

const [, , interfaceFolder = '', userDataFolder = ''] = process.argv;
const report = (message: Report) => process.send?.(message);
const tell = (name: string, detail?: unknown) => report({ kind: 'event', name, detail });

const shell = openShell({
  name: 'Shell test',
  interfaceFolder,
  userDataFolder,
  debuggingPort: process.env.TEST_DEBUGGING_PORT ? 0 : undefined,
});
const { application, channels, sessions, theme, windows } = shell;
application.on('second-launch', (launch) => tell('second-launch', launch));
// A second instance reports that it isn't alone and exits. The promise that never settles keeps
// the rest of the module from running in the meantime, so this instance opens no window.
if (!(await application.acquireInstanceLock())) {
  tell('not-alone');
  application.exit(0);
  await new Promise(() => {});
}
await application.whenReady();

channels.handle(add, (_sender, left, right) => left + right);
channels.handle(fail, () => {
  throw new Error('There are no sums today.');
});
channels.handle(reverse, (_sender, content) => ({ content: content.toReversed() }));
// Alternates large and small events. With a count of 4, events 0 and 2 carry 300,000 bytes and
// events 1 and 3 carry three, so a small event that overtakes a large one shows up as a wrong
// order.
channels.handle(emitEvents, ({ contents }, count) => {
  for (let number = 0; number < count; number++) {
    contents.send(numbered, { number, content: new Uint8Array(number % 2 ? 3 : 300_000) });
  }
});
channels.listen(note, (_sender, text) => tell('note', text));

windows.serveInterface({
  folder: interfaceFolder,
  contentSecurityPolicy: "default-src 'self'; connect-src 'self' http://127.0.0.1:*",
});
const window = windows.create({
  title: 'Shell test',
  width: 1000,
  height: 700,
  minimumWidth: 800,
  minimumHeight: 600,
  bridgeScript: join(import.meta.dirname, 'bridge.js'),
});
const { contents } = window;
// Keeps the window open and only reports the request, so that the test can check that closing is
// up to the main process.
window.on('close-requested', (request) => {
  request.preventDefault();
  tell('close-requested');
});
window.on('closed', () => tell('closed'));
window.on('ready-to-show', () => window.show());
contents.on('will-navigate', (navigation, url) => {
  // Navigation within the interface goes ahead unreported. Other addresses are cancelled and
  // reported.
  if (url.startsWith(windows.interfaceUrl)) return;
  navigation.preventDefault();
  tell('will-navigate', url);
});
contents.onNewWindow(({ url }) => tell('new-window', url));
// Loads a simple page in place of the lost one, and reports whether that worked. Tests wait for
// "recovered" before they use the window again.
contents.on('process-gone', (details) => {
  tell('process-gone', details);
  contents
    .load(`data:text/html,<title>Recovery</title>`)
    .then(() => tell('recovered'))
    .catch((error) => tell('lost', String(error)));
});

let cover: ShellWindow | null = null;

/**
 * Carries out one command. The result becomes the value of the answer, and an exception becomes
 * its error.
 */
async function obey(command: Command): Promise<unknown> {
  switch (command.name) {
    case 'evaluate':
      return contents.evaluate(command.script, { userGesture: true });
    case 'load':
      return contents.load(command.url);
    case 'reload':
      return contents.reload();
    case 'crash':
      // Doesn't wait for this load, because the page crashes during it. The test learns of the
      // crash from the "process-gone" event.
      contents.load('chrome://crash').catch(() => {});
      return;
    case 'dialog': {
      const dialog = windows.create({ title: 'Dialog', width: 440, height: 160, parent: window });
      const answered = new Promise((resolve) => {
        dialog.contents.on('will-navigate', (navigation, url) => {
          navigation.preventDefault();
          resolve(url);
        });
      });
      const page =
        `<meta http-equiv="Content-Security-Policy" content="default-src 'none'">` +
        `<form action="https://answer.invalid"><button name="choice" value="yes">Yes</button></form>`;
      await dialog.contents.load(`data:text/html,${encodeURIComponent(page)}`);
      await dialog.contents.evaluate(`document.querySelector('button').click()`);
      // The dialog was created without a bridge script, so the test expects "undefined" here.
      const bridge = await dialog.contents.evaluate('typeof DesktopBridge');
      const answer = await answered;
      dialog.destroy();
      return { answer, bridge };
    }
    case 'cover':
      // Removes the previous cover first, so that at most one exists, even if the command to cover
      // the window comes twice.
      cover?.destroy();
      cover = command.isCovered
        ? windows.create({ title: 'Question', width: 440, height: 160, parent: window })
        : null;
      return cover?.contents.load('data:text/html,Really?');
    case 'rewrite-headers':
      sessions.window.rewriteRequestHeaders([command.address], async ({ headers }) => {
        // Drops the header that the page has set and adds one of the main process. Other headers
        // pass through unchanged.
        const { 'X-Own': _own, ...others } = headers;
        return { ...others, 'X-Trusted': 'yes' };
      });
      return;
    case 'fix-size':
      window.setResizable(false);
      return;
    case 'theme':
      theme.source = command.source;
      return;
    case 'quit':
      application.quit();
  }
}

// Answers failed commands too, because the test would otherwise wait for an answer that never
// comes.
process.on('message', async ({ id, command }: { id: number; command: Command }) => {
  try {
    report({ kind: 'answer', id, value: await obey(command) });
  } catch (error) {
    report({ kind: 'answer', id, error: error instanceof Error ? error.message : String(error) });
  }
});
// Ends the program when the test process goes away or disconnects, so that it isn't left running.
process.on('disconnect', () => application.exit(0));

// Reports "ready" last, when the handlers are registered and the interface has loaded. Tests wait
// for it before they send commands.
await contents.load(windows.interfaceUrl);
tell('ready');
