/*
 * Tests ProjectPathRegistration against a fake link whose answers the tests give by hand. Each
 * send is recorded with a function that resolves it, so a test can change the folders, the
 * connection or the registration while a request is open, and then check what is sent next or why
 * `register` rejects.
 */
import { expect, it } from 'vitest';
import { ProjectPathRegistration } from './project-path-registration';

function setup() {
  const sent: { paths: string[]; answer: (generation?: number) => void }[] = [];
  const link = { connection: {} as object | null };
  const registration = new ProjectPathRegistration({
    connection: () => link.connection,
    send: ({ generation, projectPaths }) =>
      new Promise((resolve) => {
        // Without an argument, the answer confirms the generation that was sent. One failure case
        // passes 99 instead.
        sent.push({ paths: projectPaths, answer: (other = generation) => resolve(other) });
      }),
  });
  return { registration, sent, link };
}
/**
 * The timer fires after the queued promise callbacks, so by then the registration has sent its
 * next list.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 0));

it('if the project folders change several times during a request, ProjectPathRegistration sends only the latest list afterwards', async () => {
  const { registration, sent } = setup();
  // The first call sends ['/a'] synchronously. The other two only replace the pending list, and
  // the last one is trimmed and deduplicated to ['/c'].
  const calls = [['/a'], ['/a', '/b'], [' /c ', '', '/c']].map(registration.replace);
  expect(sent.map(({ paths }) => paths)).toEqual([['/a']]);
  sent[0]?.answer();
  await settled();
  expect(sent.map(({ paths }) => paths)).toEqual([['/a'], ['/c']]);
  sent[1]?.answer();
  await Promise.all(calls);
  const added = registration.register('/d ');
  expect(sent[2]?.paths).toEqual(['/c', '/d']);
  sent[2]?.answer();
  await added;
});

it.each<[string, (parts: ReturnType<typeof setup>) => void, string]>([
  [
    'a later list lacks the path',
    ({ registration }) => void registration.replace([]).catch(() => {}),
    'superseded',
  ],
  ['the answer is another one', ({ sent }) => sent[0]?.answer(99), 'unexpected project-path'],
  ['the runtime is replaced', ({ registration }) => registration.reset(), 'connection changed'],
  [
    'the connection is another one by then',
    ({ link, sent }) => {
      link.connection = {};
      sent[0]?.answer();
    },
    'connection changed',
  ],
  ['everything ends', ({ registration }) => registration.stop(), 'is stopping'],
])('register fails when %s', async (_name, change, reason) => {
  // `register` sends before it first awaits, so `sent[0]` exists when `change` runs.
  const parts = setup();
  const registering = parts.registration.register('/a');
  change(parts);
  await expect(registering).rejects.toThrow(reason);
});
