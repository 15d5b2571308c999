/*
 * Checks that the application names whatever keeps agents from working, and that they work without
 * another restart once it is solved. Each row of the table gives a notice, a step that causes the
 * problem while the application is stopped, and a step that solves it while the application runs.
 * The last test does the same with a project folder that is missing at the start. One application
 * and one temporary folder serve all tests, so each problem has to be undone before the next test.
 */
import { mkdtemp, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import type { Fault } from '../local/cloud/injected-faults';
import { eventually, WAIT } from './eventually';
import { showChat } from './sidebar-steps';
import { WorkingApplication } from './working-application';

const RUNTIME = join(import.meta.dirname, '../dist/release/local/agent-runtime.js');

let folder: string;
/**
 * A symbolic link to the built runtime. Tests can break and restore the link without touching the
 * build.
 */
let program: string;
/** The folder that contains the socket of the agent runtime. */
let socketFolder: string;
let working: WorkingApplication;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'late-'));
  program = join(folder, 'runtime');
  // Lies within `folder` because the application gets that as its `TMPDIR`. The name ends with the
  // user's id.
  socketFolder = join(folder, `vostrel-sidecar-${process.getuid?.()}`);
  await symlink(RUNTIME, program);
  const env = { VOSTREL_SIDECAR_PATH: program, TMPDIR: folder };
  working = await WorkingApplication.start(async () => {}, env);
});
afterAll(async () => {
  await working.stop();
  await removeFolderWithRetries(folder);
});

/**
 * Returns a function, because the table is built before `beforeAll` has set `working`. The fault
 * is added only when the test calls the step.
 */
const refuse = (status: number, path: string) => () =>
  working.cloud.addFault({ kind: 'status', status, path } satisfies Fault);
const allow = () => working.cloud.clearFaults();

type Step = () => Promise<unknown>;

it.each<[string, begin: Step, end: Step]>([
  [
    'Vostrel can’t give agents access to files on this computer.',
    refuse(403, '/chat/host-actions/nats-credentials'),
    allow,
  ],
  [
    'Vostrel can’t load the list of your project folders.',
    refuse(500, '/projects/devices/*/checkouts'),
    allow,
  ],
  [
    'Vostrel can’t set up this computer to run agents.',
    async () => {
      await removeFolderWithRetries(socketFolder);
      // A plain file now occupies the path, so no folder can be created there.
      await writeFile(socketFolder, '');
    },
    () => rm(socketFolder),
  ],
  [
    'The program that runs your agents didn’t start. The operating system reported the error ELOOP.',
    async () => {
      await rm(program);
      // A link that points to itself can't be resolved, which the operating system reports as
      // ELOOP.
      await symlink(program, program);
    },
    async () => {
      await rm(program);
      await symlink(RUNTIME, program);
    },
  ],
  [
    'The cloud service cannot be reached. Check your connection and try again. Vostrel will keep trying.',
    () => working.cloud.interrupt(),
    () => working.cloud.resume(),
  ],
])(
  'the user reads "%s", and agents work as soon as the problem is solved',
  async (notice, begin, end) => {
    working.application.logOutputOnFailure();
    const chat = await working.newChat();
    await showChat(working.page, chat);
    await working.application.stop();
    // The problem has to exist before the application starts again, because the test is about what
    // a start finds.
    await begin();
    await working.application.resume();
    working.page = await working.application.page();
    const told = working.page.getByText(notice);
    await told.waitFor(WAIT);
    await working.page.getByRole('button', { name: 'Try again' }).waitFor(WAIT);

    await end();
    // Repeated until it succeeds, since the application may need a moment to notice the solution.
    await eventually(async () =>
      expect(await working.submit(chat, 'write notes.txt: Good day')).toMatchObject({
        success: true,
      }),
    );
    await eventually(async () => {
      const notes = join(await working.getChatFolder(chat), 'notes.txt');
      expect(await readFile(notes, 'utf8')).toBe('Good day\n');
    });
    await told.waitFor({ ...WAIT, state: 'detached' });
  },
);

it('agents can work in a project whose drive was connected after the application started', async () => {
  const { application, project } = working;
  application.logOutputOnFailure();
  const chat = await working.newChat();
  await application.stop();
  // Renaming the folder stands in for a drive that is not connected.
  await rename(project, `${project}-away`);
  await working.restart();
  await showChat(working.page, chat);
  await working.submit(chat, 'list .');
  await working.page.getByText('This chat has no project folder').first().waitFor(WAIT);

  await rename(`${project}-away`, project);
  // Imitates the user's return to the window, without restarting the application.
  await working.page.evaluate('dispatchEvent(new Event("focus"))');
  await eventually(async () => {
    await working.submit(chat, 'write late.txt: Good day', crypto.randomUUID());
    const late = join(await working.getChatFolder(chat), 'late.txt');
    expect(await readFile(late, 'utf8')).toBe('Good day\n');
  });
});
