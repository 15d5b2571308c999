import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { createTemporaryFolder } from '../../project-fixture';
import {
  readFilesUserAgreedToCommit,
  readUserChangesRecordedAtChatStart,
  recordFilesUserAgreedToCommit,
} from '../own-work/carried-files';

it('the list of the user’s files in a chat is read correctly, even if file names contain JSON syntax', async () => {
  const folder = join(await createTemporaryFolder(onTestFinished), 'shop-vostrel-worktrees/chat');
  const notes = join(folder, '.git/vostrel-chats/chat');
  await mkdir(notes, { recursive: true });
  const parts = ['a"],["', '],[', '1",', '",["a"],', 'é\n', '1\\'];
  const files = Array.from({ length: 3000 }, (_, place) => {
    const part = parts[place % parts.length];
    return [`${part}${place}${part}`, `100644 ${'0a'.repeat(20)}`, place % 2] as const;
  });
  const note = join(notes, 'carried-changes');
  const text = JSON.stringify(files);
  await writeFile(note, text);
  const carried = await readUserChangesRecordedAtChatStart(folder);
  expect([...carried.versions]).toEqual(files.map(([name, version]) => [name, version]));
  expect([...carried.added]).toEqual(files.flatMap(([name, , isNew]) => (isNew ? [name] : [])));
  const agreed = files.map((file) => file.slice(0, 2).join('\n'));
  await recordFilesUserAgreedToCommit(folder, agreed);
  expect([...(await readFilesUserAgreedToCommit(folder))]).toEqual(agreed);
  await writeFile(note, text.slice(0, text.lastIndexOf(',[')));
  await expect(readUserChangesRecordedAtChatStart(folder)).rejects.toThrow();
});
