/*
 * Checks which projects ProjectBackups requests a backup for, and which chats it hands over with
 * the request. The mocked requestBackup only records its input, so the last test calls the
 * recorded findChats itself, against a real git repository with worktrees. The tests share this
 * mock, so each must call build before it counts calls.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import type { SourceStorageProvider } from '../../contract/custody';
import { createTemporaryFolder, makeRepository } from '../project-fixture';
import type { BackupInput } from './back-up-folder';
import { type ProjectBackupOptions, ProjectBackups } from './project-backups';

const projectId = 'proj_0123456789ab';
const requestBackup = vi.fn(async (_input: BackupInput) => {});

/**
 * Clears the shared mock, so that counts start at zero. `saved` maps chat IDs to backup times in
 * milliseconds.
 */
function build(options: Partial<ProjectBackupOptions> = {}, saved = new Map<string, number>()) {
  requestBackup.mockClear();
  return new ProjectBackups({
    service: { requestBackup, isAtRest: async () => {}, savedChats: async () => saved },
    authorizeProjectRoot: async () => true,
    getProjectRootGeneration: () => 1,
    readProjectSource: async () => null,
    // `requested` gets here only through findChats, which the mock never calls, so the table's
    // cases pass although this throws.
    getConversations: () => {
      throw new Error('No answer.');
    },
    ...options,
  });
}

const is = (provider: SourceStorageProvider | null) => async () => ({ provider, path: '/shop' });
const noAnswer = () => Promise.reject(new Error('No answer.'));

it.each([
  ['on Vostrel Git', is('vostrel'), true, true],
  ['that isn’t stored anywhere yet', is(null), true, true],
  ['on GitHub', is('github'), true, false],
  ['for which the cloud service doesn’t respond', noAnswer, true, true],
  ['whose folder isn’t trusted', is('vostrel'), false, false],
])(
  'a requested backup starts only if necessary and possible: a project %s',
  async (_name, readProjectSource, isOpen, success) => {
    const backups = build({ readProjectSource, authorizeProjectRoot: async () => isOpen });
    const request = { projectId, projectPath: '/shop' };
    expect(await backups.requested(request)).toEqual({ success });
    expect(requestBackup).toHaveBeenCalledTimes(success ? 1 : 0);
  },
);

it('a backup includes the requested chat, and all chats with changes since their last backup', async () => {
  const folder = await createTemporaryFolder(onTestFinished);
  const project = join(folder, 'shop');
  await mkdir(project);
  await makeRepository(project);
  const place = (id: string) => join(`${project}-vostrel-worktrees`, id);
  // Lies between the two update times below: “newer” changed a day after its backup, the other
  // chats a day before this time.
  const saved = Date.parse('2026-01-02');
  const chats = ['newer', 'older', 'unsaved', 'shown', 'lost'].map((id) => ({
    id,
    project_id: projectId,
    updated_at: id === 'newer' ? '2026-01-03' : '2026-01-01',
    metadata: { git: { mode: 'worktree', resolved_project_path: place(id) } },
  }));
  for (const { id } of chats) {
    if (id !== 'lost') await runGit(['worktree', 'add', '-q', '-b', id, place(id)], project);
  }
  // “unsaved” and “lost” have no entry, so their backup time counts as 0 and both seem changed.
  // “lost” is left out only because it has no worktree.
  const known = new Map(['newer', 'older', 'shown'].map((id) => [id, saved]));
  const conversations = {
    fetchConversationsOfProject: async () => chats,
    fetchConversationForPromptContext: async (id: string) => chats.find((chat) => chat.id === id),
  } as unknown as ReturnType<ProjectBackupOptions['getConversations']>;
  const backups = build(
    {
      getConversations: () => conversations,
      readProjectSource: async () => ({ provider: 'vostrel', path: project }),
    },
    known,
  );
  const taken = async () => [...((await requestBackup.mock.lastCall?.[0].findChats?.()) ?? [])];
  await backups.requested({ projectId, projectPath: project, conversationId: 'shown' });
  expect(await taken()).toEqual(['newer', 'unsaved', 'shown'].map((id) => [id, place(id)]));

  // Without `vostrel.managed` in the git settings, turnEnded returns before it requests a backup,
  // so the count stays at 1.
  await backups.turnEnded('older');
  expect(requestBackup).toHaveBeenCalledTimes(1);
  await runGit(['config', 'vostrel.managed', 'true'], project);
  // Now “older” is included despite its later backup, because its turn ended, and “shown” drops
  // out.
  await backups.turnEnded('older');
  expect((await taken()).map(([id]) => id)).toEqual(['newer', 'older', 'unsaved']);
});
