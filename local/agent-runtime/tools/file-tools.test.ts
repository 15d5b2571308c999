/*
 * Runs the file tools on real files in a new temporary folder for each test. The helper use calls
 * a tool by name with a.txt as the default file, returns the answer's text and keeps its summary
 * in lastSummary; a refusal reaches the test as a rejected promise. The calls of one test share a
 * record of what the agent has read and a list of changes, so their order matters: a read permits
 * a later write, and a change made directly with writeTestFile makes that read outdated.
 */
import { mkdir, mkdtemp, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { ToolCallContext } from './agent-tool';
import { ChangedFiles } from './changed-files';
import { createFileTools } from './file-tools';
import { PreviousFileContents } from './previous-file-contents';
import { SeenFiles } from './seen-files';

let base: string;
let folder: string;
let use: (name: string, input: Record<string, unknown>) => Promise<string>;
let changes: ChangedFiles;
let lastSummary: string | undefined;

beforeEach(async () => {
  // The temporary folder can be reached through a symbolic link on some systems. With realpath,
  // the test's paths start from the real folder.
  base = await realpath(await mkdtemp(join(tmpdir(), 'file-tools-')));
  folder = join(base, 'project');
  await mkdir(folder);
  changes = new ChangedFiles();
  // Previous contents go next to the project folder, not into it. The replacing function stands
  // for the removal of secrets: it alters text that contains sk-1, and the last test relies on
  // this.
  const former = new PreviousFileContents(join(base, 'former'), (text) =>
    text.replace('sk-1', '-'),
  );
  const tools = createFileTools(new SeenFiles(), former);
  use = async (name, input) => {
    const tool = tools.find((candidate) => candidate.name === name);
    // A signal made from an empty list never aborts.
    const signal = AbortSignal.any([]);
    const around = { conversationId: 'c1', folder, seesFiles: false, changes, signal };
    // A file_path in the input comes later in the object and so overrides a.txt.
    const given = { file_path: 'a.txt', ...input };
    const answer = await tool?.run(given, around as unknown as ToolCallContext);
    lastSummary = answer?.summary;
    return answer?.text ?? '';
  };
});
afterEach(() => rm(base, { recursive: true, force: true }));

const writeTestFile = (content: string | Buffer, path = 'a.txt') =>
  writeFile(join(folder, path), content);
const readTestFile = (path = 'a.txt') => readFile(join(folder, path));
/**
 * In latin1 each of these characters becomes the one byte with its code, so \x80 in a test is the
 * byte 0x80.
 */
const western = (text: string) => Buffer.from(text, 'latin1');
/**
 * The first character is the byte order mark. Calling swap16 on the result swaps each pair of
 * bytes, mark included, which gives big-endian text.
 */
const utf16 = (text: string) => Buffer.from(`\ufeff${text}`, 'utf16le');
/** The text "日本語のテキスト" in Shift JIS, a Japanese encoding. */
const japanese = Buffer.from('93fa967b8cea82cc8365834c83588367', 'hex');

// Both ways to change a file must give the same bytes. The new text contains a plain \n, which
// becomes \r\n in the file with Windows line ends but stays \n in the row with mixed line ends.
describe('a change of a file', () => {
  it.each([
    ['line ends', Buffer.from('a\r\nold\r\nb\r\n'), Buffer.from('a\r\nnew\r\nline\r\nb\r\n')],
    ['a byte order mark', Buffer.from('\ufeffold\n'), Buffer.from('\ufeffnew\nline\n')],
    [
      'mixed line ends',
      Buffer.from('a\r\nold\nb\n\nc\r\n'),
      Buffer.from('a\r\nnew\nline\nb\n\nc\r\n'),
    ],
    ['UTF-16', utf16('Größe\r\nold\r\n'), utf16('Größe\r\nnew\r\nline\r\n')],
    ['big-endian UTF-16', utf16('ö old').swap16(), utf16('ö new\nline').swap16()],
    ['a western encoding', western('Größe \x80 old é'), western('Größe \x80 new\nline é')],
    [
      'an unknown encoding',
      Buffer.concat([japanese, Buffer.from('\nold\n'), japanese]),
      Buffer.concat([japanese, Buffer.from('\nnew\nline\n'), japanese]),
    ],
  ])('keeps %s', async (_, before, after) => {
    await writeTestFile(before);
    // The file has not been read here. The edit is still accepted, because the old text occurs
    // only once.
    await use('edit_file', { old_text: 'old', new_text: 'new\nline' });
    expect(await readTestFile()).toEqual(after);

    // Restores the file, so that write_file starts from the same bytes as edit_file did.
    await writeTestFile(before);
    // Removes the note about the encoding that read_file may append. Otherwise the note would be
    // written into the file.
    const text = (await use('read_file', {})).replace(/\n\[The file is .*\]$/, '');
    await use('write_file', { content: text.replace('old', 'new\nline') });
    expect(await readTestFile()).toEqual(after);
  });

  it.each([
    ['an encoding that lacks the new letters', western('Größe old'), '漢'],
    [
      'an unknown encoding if the new text is not ASCII',
      Buffer.concat([japanese, western('old')]),
      'é',
    ],
    [
      'an invalid byte in its UTF-8 text',
      Buffer.concat([Buffer.from('größer old'), western('é')]),
      'é',
    ],
    ['bytes that are not text', Buffer.from('old\0'), 'new'],
  ])('is refused for a file with %s', async (_, before, new_text) => {
    await writeTestFile(before);
    const edit = use('edit_file', { old_text: 'old', new_text });
    await expect(edit).rejects.toMatchObject({ name: 'ToolRefusal' });
    // A refusal must leave each byte as it was, which a comparison of decoded text could miss.
    expect(await readTestFile()).toEqual(before);
  });
});

it('write_file and edit_file do not overwrite changes that the agent has not read', async () => {
  await writeTestFile('mine\n');
  const write = () => use('write_file', { content: 'agent\n' });
  await expect(write()).rejects.toThrow('Read it before');
  await use('read_file', {});
  await writeTestFile('mine, changed\n');
  await expect(write()).rejects.toThrow('has changed since');
  // The changed text "mine, changed" contains "n" twice, so this edit is refused as outdated even
  // though replace_all is set.
  const all = { old_text: 'n', new_text: 'm', replace_all: true };
  await expect(use('edit_file', all)).rejects.toThrow('has changed since');
  // This edit is allowed, because the old text occurs only once in the file. But the agent hasn't read the rest of the
  // changed file, so it still can't overwrite the whole file.
  await use('edit_file', { old_text: 'mine', new_text: 'ours' });
  expect(String(await readTestFile())).toBe('ours, changed\n');
  await expect(write()).rejects.toThrow('has changed since');

  await use('read_file', {});
  // Writing the whole file also counts as knowing it, so the next edit needs no new read.
  await write();
  await use('edit_file', { old_text: 'agent', new_text: 'agent again' });
  expect(String(await readTestFile())).toBe('agent again\n');
  await expect(use('write_file', { content: '', fail_if_exists: true })).rejects.toThrow('exists');
});

it('write_file does not replace a file if the agent has not read all of its lines', async () => {
  const lines = Array.from({ length: 5_000 }, (_, n) => `line ${n + 1}`);
  await writeTestFile(`${lines.join('\n')}\n`);
  const write = () => use('write_file', { content: 'agent\n' });
  await use('read_file', { limit: 5 });
  await expect(write()).rejects.toThrow('would lose (lines 6 to 5000)');
  await use('read_file', { offset: 3_001, limit: 9_000 });
  await use('edit_file', { old_text: 'line 2\n', new_text: 'line 2\nand more\n' });
  await expect(write()).rejects.toThrow('would lose (lines 7 to 3001)');
  await use('read_file', { offset: 7, limit: 2_000 });
  await use('read_file', { offset: 2_007, limit: 1_000 });
  await write();
  expect(String(await readTestFile())).toBe('agent\n');
});

it('edit_file shows the most similar lines if it does not find the old text', async () => {
  await writeTestFile('if (a) {\n\tstop();\n}\n');
  // The file has a tab where the old text has two spaces, so the texts differ only in whitespace.
  const edit = use('edit_file', { old_text: 'if (a) {\n  stop();', new_text: '' });
  await expect(edit).rejects.toThrow(/2: \tstop\(\);\nOnly the whitespace differs: line 2 is/);
});

it('write_file can write binary files', async () => {
  // The four characters stand for the three bytes 0, 1 and 255. The second call fails because a
  // space is not valid in base64.
  await use('write_file', { content: 'AAH/', content_encoding: 'base64' });
  expect(await readTestFile()).toEqual(Buffer.from([0, 1, 255]));
  const wrong = use('write_file', { content: 'no base64', content_encoding: 'base64' });
  await expect(wrong).rejects.toMatchObject({ name: 'ToolRefusal' });
});

describe('read_file', () => {
  it('returns the requested lines, even of a very large file', async () => {
    const lines = Array.from({ length: 400_000 }, (_, n) => `line ${n + 1} of a very long file`);
    await writeTestFile(lines.join('\r\n'));
    expect(await use('read_file', { offset: 399_999, limit: 5 })).toBe(
      `${lines.slice(-2).join('\n')}\n[Lines 399999 to 400000]`,
    );
    expect(await use('read_file', { offset: 200_000, limit: 2 })).toBe(
      `${lines.slice(199_999, 200_001).join('\n')}\n[Lines 200000 to 200001; more follow]`,
    );
    await expect(use('read_file', { offset: 400_001 })).rejects.toThrow('no line 400001');
  });

  it('returns as many whole lines as an answer can contain, and says where to continue', async () => {
    const lines = Array.from({ length: 1_000 }, (_, n) => `${n + 1} ${'x'.repeat(95)}`);
    await writeTestFile(`${lines.join('\n')}\n`);
    const first = await use('read_file', {});
    const [, last] = /\[Lines 1 to (\d+) of 1000\]$/.exec(first) ?? [];
    // Continues after the last line that the first answer's note names. The first 600 lines of
    // both answers include this one note, so 599 lines of the file remain for the comparison.
    const second = await use('read_file', { offset: Number(last) + 1 });
    expect(
      `${first}\n${second}`
        .split('\n')
        .slice(0, 600)
        .filter((line) => !line.startsWith('[')),
    ).toEqual(lines.slice(0, 599));
    // A single line longer than an answer can't be returned whole, so it is cut after 40000
    // characters.
    await writeTestFile('y'.repeat(50_000));
    expect(await use('read_file', {})).toMatch(/^y{40000}\n\[Line 1 is too long/);
  });
});

it.each([
  ['two\n', 'two\nthree\n', '+1'],
  ['one\ntwo', 'One\ntwo', '+1 -1'],
  ['two\n', '', '-1'],
])('edit_file summarizes the replacement of %j with %j as “%s”', async (text, now, count) => {
  await writeTestFile('one\ntwo\n');
  await use('edit_file', { old_text: text, new_text: now });
  expect(lastSummary).toBe(count);
});

it('the summary of a turn lists the changed files, and their previous contents are saved', async () => {
  await writeTestFile('one\n');
  await writeTestFile('key=sk-1\n', 'secret.txt');
  await use('edit_file', { old_text: 'one', new_text: 'two' });
  // This second edit must not replace the saved content: the summary compares "one" with "three",
  // and the kept file still holds "one".
  await use('edit_file', { old_text: 'two', new_text: 'three' });
  await use('edit_file', { file_path: 'secret.txt', old_text: 'key', new_text: 'KEY' });
  await use('write_file', { file_path: 'new.txt', content: 'new\n' });
  const summary = await changes.summary(folder);
  expect(
    summary?.file_diffs.map(({ path, additions, deletions }) => [path, additions, deletions]),
  ).toEqual([
    ['a.txt', 1, 1],
    ['secret.txt', 1, 1],
    ['new.txt', 1, 0],
  ]);
  // Only a.txt has a saved copy. The text of secret.txt contains sk-1, so its baseline is unknown,
  // and new.txt had no earlier content.
  expect(summary?.undo_manifest).toMatchObject([
    { path: 'a.txt', baseline: 'captured' },
    { path: 'secret.txt', baseline: 'unknown', before_blob: '' },
    { path: 'new.txt', baseline: 'did_not_exist', before_blob: '' },
  ]);
  const kept = join(base, 'former', summary?.undo_manifest[0]?.before_blob ?? '');
  expect(await readFile(kept, 'utf8')).toBe('one\n');
});
