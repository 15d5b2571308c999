/** Runs as a separate process, in which a test controls a window with guest pages. */
import { join } from 'node:path';
import {
  createEventChannel,
  createRequestChannel,
  createSynchronousRequestChannel,
} from '../../app/shared/channels/channel';
import type { GuestContents } from '../../app/shell';
import { openShell } from '../open-shell';

const [, , interfaceFolder = '', userDataFolder = ''] = process.argv;
const tell = (name: string, detail?: unknown) => {
  // Closing the guest pages triggers events even after the test has disconnected. They can't be sent anymore.
  if (process.connected) process.send?.({ kind: 'event', name, detail });
};

const { application, channels, windows, sessions, theme } = openShell({
  name: 'Guest test',
  interfaceFolder,
  userDataFolder,
  debuggingPort: process.env.TEST_DEBUGGING_PORT ? 0 : undefined,
});
sessions.declareScheme('test-preview');
await application.whenReady();

const news = createEventChannel<string>('test:news');
// Both conditions count: the right token is refused too if it comes from anything but a guest
// page.
channels.handleSynchronous(
  createSynchronousRequestChannel<[token: unknown], boolean>('test:authorize'),
  (sender, token) => sender.contents.kind === 'guest' && token === 'good',
);
channels.handle(
  createRequestChannel<[text: string], string>('test:ask', 1, 'guest'),
  (_sender, text) => {
    // Lets a test see how a failed request reaches the guest. Any other text is answered in
    // capitals, such as "hi" with "HI".
    if (text === 'fail') throw new Error('No answer today.');
    return text.toUpperCase();
  },
);

windows.serveInterface({
  folder: interfaceFolder,
  contentSecurityPolicy: "default-src 'self'; script-src 'self'; style-src 'self'",
});
const window = windows.create({
  title: 'Guests',
  width: 1300,
  height: 900,
  allowsGuests: true,
  guestScript: { path: join(import.meta.dirname, 'guest-script.js'), world: 998 },
});
const { contents } = window;
// Refuses every request to close the window, so that it stays open for the test until the process
// exits.
window.on('close-requested', (closing) => closing.preventDefault());

const guests: GuestContents[] = [];
// Accepts a guest only if it has the default address and popup setting of `addGuest` and a
// partition without "refused" in its name. Thus "persist:refused" is turned away, and so is any
// guest that asks for another source.
contents.on('guest-requested', (attachment, { source, partition, allowsPopups }) => {
  if (source === 'about:blank' && allowsPopups && !partition.includes('refused')) return;
  attachment.preventDefault();
  tell('refused');
});
contents.on('guest-attached', (guest) => {
  // The index is the guest's place in `guests`, starting at 0. Destroyed guests stay in the array,
  // so the index told on destruction still identifies the same guest and later ones don't move up.
  const index = guests.push(guest) - 1;
  guest.onNewWindow((wanted) => tell('new-window', wanted));
  guest.on('key-input', (press, key) => {
    // Withholds Control and comma from the guest, while other keys pass.
    if (key.control && key.key === ',') press.preventDefault();
  });
  guest.on('load-failed', (failure) => tell('load-failed', failure));
  guest.on('favicons-changed', (urls) => tell('favicons', urls));
  guest.on('input', ({ kind }) => tell('input', kind));
  guest.on('destroyed', () => tell('destroyed', index));
  tell('attached', guest.id);
});

/**
 * The names here become the variables that a test's script can use.
 */
const scope = { window, contents, guests, sessions, theme, news, tell };

// Runs each script as the body of an async function, so it can use `await` and must `return` what
// it wants to report. The answer repeats the `id` of its command, because scripts that wait may
// finish in a different order than they were sent.
process.on('message', async ({ id, command }: { id: number; command: { script: string } }) => {
  try {
    // The keys become parameter names and the values are passed below in the same order, which is
    // why both come from the same object.
    const run = new Function(...Object.keys(scope), `return (async () => { ${command.script} })()`);
    const value = await run(...Object.values(scope));
    process.send?.({ kind: 'answer', id, value });
  } catch (error) {
    // Only the text of an error is sent; the test receives neither its class nor its stack.
    const message = error instanceof Error ? error.message : String(error);
    process.send?.({ kind: 'answer', id, error: message });
  }
});
// Without this, the process would go on running after its test has ended or crashed.
process.on('disconnect', () => application.exit(0));

window.on('ready-to-show', () => window.show());
await contents.load(windows.interfaceUrl);
// Told last, when the interface is loaded and the handlers above are registered, so a test can
// send commands from here on.
tell('ready');
