/*
 * Tests the file watch channels with real files and a fake shell. Each test subscribes through the
 * channel, changes the disk, and then looks at the events that the fake window received. The setup
 * runs anew before each test, so ids start at file-watch-1 again, and the order of the
 * subscriptions decides which id an expectation refers to.
 */
import { mkdirSync, rmSync } from 'node:fs';
import { mkdir, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { removeFolderWithRetries } from '../../../../../base/node/remove-folder-fixture';
import { fileWatchChannels } from '../../../../shared/channels/files';
import { createFakeDesktopShell, type FakeDesktopShell } from '../../../../shell/fake';
import { createTemporaryFolder } from '../project-fixture';
import { setupFileWatchIpc } from './file-watch';

let shell: FakeDesktopShell;
let project: string;

beforeEach(async () => {
  project = await createTemporaryFolder(onTestFinished);
  for (const name of ['a', 'b']) await writeFile(join(project, name), name);
  shell = createFakeDesktopShell();
  shell.windows.create({ title: 'Vostrel', width: 800, height: 600 });
  await shell.windows.created[0]?.contents.load('data:,');
  onTestFinished(
    setupFileWatchIpc(shell.channels, { getAllowedProjectRoots: () => [project, '/missing'] }),
  );
});

const watch = (name: string) => shell.call(fileWatchChannels.subscribe, join(project, name));
/**
 * The list grows during a test and is never cleared. Later checks therefore skip the events up to
 * a remembered length.
 */
const heard = () =>
  (shell.windows.created[0]?.contents.sent ?? []).map(({ args: [event] }) => event);

it('a file watch reports changes of its own file, even if an editor replaces it', async () => {
  expect(await watch('a')).toEqual({ success: true, subscriptionId: 'file-watch-1' });
  // A second watch on the same file gets its own id, file-watch-2, and must hear the same changes.
  await watch('a');
  await watch('b');
  await writeFile(join(project, 'draft'), 'new');
  // Replaces the file by renaming another one over it, as many editors do when they save.
  await rename(join(project, 'draft'), join(project, 'a'));
  await vi.waitFor(() => {
    for (const subscriptionId of ['file-watch-1', 'file-watch-2']) {
      expect(heard()).toContainEqual({ subscriptionId, kind: 'change' });
    }
  });
  // The third watch is on `b` in the same folder, so this checks that events are filtered by file
  // name.
  expect(heard()).not.toContainEqual({ subscriptionId: 'file-watch-3', kind: 'change' });

  const before = heard().length;
  // The repeated id checks that closing a subscription twice also succeeds.
  for (const id of ['file-watch-1', 'file-watch-2', 'file-watch-2']) {
    expect(await shell.call(fileWatchChannels.unsubscribe, id)).toEqual({ success: true });
  }
  await writeFile(join(project, 'a'), 'newer');
  await writeFile(join(project, 'b'), 'newer');
  await vi.waitFor(() => expect(heard().length).toBeGreaterThan(before));
  expect(heard().slice(before)).toContainEqual({ subscriptionId: 'file-watch-3', kind: 'change' });
  // One write may cause several equal events, so they are counted as distinct strings. Three
  // events for file-watch-3 give 1, but one more from a closed subscription would give 2.
  expect(
    new Set(
      heard()
        .slice(before)
        .map((event) => JSON.stringify(event)),
    ).size,
  ).toBe(1);
});

it('a file watch reports that it has stopped if the folder is deleted', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  onTestFinished(() => void vi.restoreAllMocks());
  await mkdir(join(project, 'src'));
  await writeFile(join(project, 'src/c'), 'c');
  await watch('src/c');
  await removeFolderWithRetries(join(project, 'src'));
  const stopped = expect.objectContaining({ subscriptionId: 'file-watch-1', kind: 'stopped' });
  await vi.waitFor(() => expect(heard()).toContainEqual(stopped));
  // Creates the folder again, to check that a new folder at the same path is watched.
  await mkdir(join(project, 'src'));
  await writeFile(join(project, 'src/c'), 'c');
  await watch('src/c');
  await writeFile(join(project, 'src/c'), 'changed');
  const changed = { subscriptionId: 'file-watch-2', kind: 'change' };
  await vi.waitFor(() => expect(heard()).toContainEqual(changed));
});

it("a file watch reports that it has stopped if the file's parent folder is deleted and created again", async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  onTestFinished(() => void vi.restoreAllMocks());
  const src = join(project, 'src');
  await mkdir(src);
  await writeFile(join(src, 'c'), 'c');
  await watch('src/c');
  await mkdir(join(src, 'src'));
  // Both calls are synchronous, so the path exists again before any event is handled. Only the
  // folder's identity can then show that it is a different folder. The inner `src` adds events
  // that carry the folder's own name.
  rmSync(src, { recursive: true });
  mkdirSync(src);
  const stopped = expect.objectContaining({ subscriptionId: 'file-watch-1', kind: 'stopped' });
  await vi.waitFor(() => expect(heard()).toContainEqual(stopped));
});

it('a file watch is refused for missing files, and for files outside the projects', async () => {
  // Depending on where the temporary folder lies, this path is either missing or outside the
  // projects, so the message isn't checked.
  expect(await watch('../../etc/passwd')).toMatchObject({ success: false });
  expect(await shell.call(fileWatchChannels.subscribe, '/etc/passwd')).toEqual({
    success: false,
    error: 'File watch path is outside registered project roots: /etc/passwd',
  });
  expect(await watch('missing')).toMatchObject({ success: false });
});
