/*
 * Checks that notes written as one long JSON array come back complete and in order through the
 * piecewise readers, and that a truncated array is rejected.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { makeFolder } from '../../project-fixture';
import { noteAgreed, readAgreed, readCarriedChanges } from './carried-changes';

it('reads what was noted of very many files, whatever they are called', async () => {
  const folder = join(await makeFolder(onTestFinished), 'shop-vostrel-worktrees/chat');
  const notes = join(folder, '.git/vostrel-chats/chat');
  await mkdir(notes, { recursive: true });
  // These resemble the ends of notes that the readers cut at, but JSON puts a backslash before
  // each inner quote, so no cut falls inside a name.
  const parts = ['a"],["', '],[', '1",', '",["a"],', 'é\n', '1\\'];
  const files = Array.from({ length: 3000 }, (_, place) => {
    const part = parts[place % parts.length];
    return [`${part}${place}${part}`, `100644 ${'0a'.repeat(20)}`] as const;
  });
  const note = join(notes, 'carried-changes');
  const text = JSON.stringify(files);
  await writeFile(note, text);
  expect([...(await readCarriedChanges(folder))]).toEqual(files);
  const agreed = files.map((file) => file.join('\n'));
  await noteAgreed(folder, agreed);
  expect([...(await readAgreed(folder))]).toEqual(agreed);
  // Half of it would let the rest leave unasked.
  await writeFile(note, text.slice(0, text.lastIndexOf(',[')));
  // The cut drops the last note and the closing bracket, so parsing the remainder fails.
  await expect(readCarriedChanges(folder)).rejects.toThrow();
});
