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
/** What the latest step says of itself. */
let said: string | undefined;

beforeEach(async () => {
  base = await realpath(await mkdtemp(join(tmpdir(), 'file-tools-')));
  folder = join(base, 'project');
  await mkdir(folder);
  changes = new ChangedFiles();
  const former = new PreviousFileContents(join(base, 'former'), (text) => text.replace('sk-1', '-'));
  const tools = createFileTools(new SeenFiles(), former);
  use = async (name, input) => {
    const tool = tools.find((candidate) => candidate.name === name);
    const signal = AbortSignal.any([]);
    const around = { conversationId: 'c1', folder, seesFiles: false, changes, signal };
    const given = { file_path: 'a.txt', ...input };
    const answer = await tool?.run(given, around as unknown as ToolCallContext);
    said = answer?.summary;
    return answer?.text ?? '';
  };
});
afterEach(() => rm(base, { recursive: true, force: true }));

const put = (content: string | Buffer, path = 'a.txt') => writeFile(join(folder, path), content);
const get = (path = 'a.txt') => readFile(join(folder, path));
const western = (text: string) => Buffer.from(text, 'latin1');
const utf16 = (text: string) => Buffer.from(`\ufeff${text}`, 'utf16le');
/** "日本語のテキスト" in an encoding of its country. */
const japanese = Buffer.from('93fa967b8cea82cc8365834c83588367', 'hex');

describe('a change keeps what it does not mean', () => {
  it.each([
    ['line ends', Buffer.from('a\r\nold\r\nb\r\n'), Buffer.from('a\r\nnew\r\nline\r\nb\r\n')],
    ['a byte order mark', Buffer.from('\ufeffold\n'), Buffer.from('\ufeffnew\nline\n')],
    [
      'mixed line ends',
      Buffer.from('a\r\nold\nb\n\nc\r\n'),
      Buffer.from('a\r\nnew\nline\nb\n\nc\r\n'),
    ],
    ['UTF-16', utf16('Größe\r\nold\r\n'), utf16('Größe\r\nnew\r\nline\r\n')],
    ['UTF-16 of the other order', utf16('ö old').swap16(), utf16('ö new\nline').swap16()],
    ['a western encoding', western('Größe \x80 old é'), western('Größe \x80 new\nline é')],
    [
      'an unknown encoding',
      Buffer.concat([japanese, Buffer.from('\nold\n'), japanese]),
      Buffer.concat([japanese, Buffer.from('\nnew\nline\n'), japanese]),
    ],
  ])('%s', async (_, before, after) => {
    await put(before);
    await use('edit_file', { old_text: 'old', new_text: 'new\nline' });
    expect(await get()).toEqual(after);

    // The same as a whole, as the agent reads it.
    await put(before);
    const text = (await use('read_file', {})).replace(/\n\[The file is .*\]$/, '');
    await use('write_file', { content: text.replace('old', 'new\nline') });
    expect(await get()).toEqual(after);
  });

  it.each([
    ['letters that its encoding lacks', western('Größe old'), '漢'],
    [
      'letters of which nobody knows how to write them',
      Buffer.concat([japanese, western('old')]),
      'é',
    ],
    [
      'UTF-8 with a wrong byte in it',
      Buffer.concat([Buffer.from('größer old'), western('é')]),
      'é',
    ],
    ['bytes that are no text', Buffer.from('old\0'), 'new'],
  ])('and is refused for %s', async (_, before, new_text) => {
    await put(before);
    const edit = use('edit_file', { old_text: 'old', new_text });
    await expect(edit).rejects.toMatchObject({ name: 'ToolRefusal' });
    expect(await get()).toEqual(before);
  });
});

it('overwrites nothing that the agent does not know', async () => {
  await put('mine\n');
  const write = () => use('write_file', { content: 'agent\n' });
  await expect(write()).rejects.toThrow('Read it before');
  await use('read_file', {});
  await put('mine, changed\n');
  await expect(write()).rejects.toThrow('has changed since');
  const all = { old_text: 'n', new_text: 'm', replace_all: true };
  await expect(use('edit_file', all)).rejects.toThrow('has changed since');
  // What stands there once can be meant only once, but the rest is as unknown as before.
  await use('edit_file', { old_text: 'mine', new_text: 'ours' });
  expect(String(await get())).toBe('ours, changed\n');
  await expect(write()).rejects.toThrow('has changed since');

  await use('read_file', {});
  await write();
  await use('edit_file', { old_text: 'agent', new_text: 'agent again' });
  expect(String(await get())).toBe('agent again\n');
  await expect(use('write_file', { content: '', fail_if_exists: true })).rejects.toThrow('exists');
});

it('replaces no lines that the agent has not read', async () => {
  const lines = Array.from({ length: 5_000 }, (_, n) => `line ${n + 1}`);
  await put(`${lines.join('\n')}\n`);
  const write = () => use('write_file', { content: 'agent\n' });
  await use('read_file', { limit: 5 });
  await expect(write()).rejects.toThrow('in lines 6 to 5000 would be lost');
  await use('read_file', { offset: 3_001, limit: 9_000 });
  // What the agent puts there itself is known, and moves the rest.
  await use('edit_file', { old_text: 'line 2\n', new_text: 'line 2\nand more\n' });
  await expect(write()).rejects.toThrow('in lines 7 to 3001 would be lost');
  await use('read_file', { offset: 7, limit: 2_000 });
  await use('read_file', { offset: 2_007, limit: 1_000 });
  await write();
  expect(String(await get())).toBe('agent\n');
});

it('shows the nearest lines when an edit misses', async () => {
  await put('if (a) {\n\tstop();\n}\n');
  const edit = use('edit_file', { old_text: 'if (a) {\n  stop();', new_text: '' });
  await expect(edit).rejects.toThrow(/2: \tstop\(\);\nOnly white space differs: line 2 is/);
});

it('writes bytes that are no text', async () => {
  await use('write_file', { content: 'AAH/', content_encoding: 'base64' });
  expect(await get()).toEqual(Buffer.from([0, 1, 255]));
  const wrong = use('write_file', { content: 'no base64', content_encoding: 'base64' });
  await expect(wrong).rejects.toMatchObject({ name: 'ToolRefusal' });
});

describe('reads', () => {
  it('windows of a file of any size', async () => {
    const lines = Array.from({ length: 400_000 }, (_, n) => `line ${n + 1} of a very long file`);
    await put(lines.join('\r\n'));
    expect(await use('read_file', { offset: 399_999, limit: 5 })).toBe(
      `${lines.slice(-2).join('\n')}\n[Lines 399999 to 400000]`,
    );
    expect(await use('read_file', { offset: 200_000, limit: 2 })).toBe(
      `${lines.slice(199_999, 200_001).join('\n')}\n[Lines 200000 to 200001; more follow]`,
    );
    await expect(use('read_file', { offset: 400_001 })).rejects.toThrow('no line 400001');
  });

  it('as many whole lines as an answer takes, and says where to go on', async () => {
    const lines = Array.from({ length: 1_000 }, (_, n) => `${n + 1} ${'x'.repeat(95)}`);
    await put(`${lines.join('\n')}\n`);
    const first = await use('read_file', {});
    const [, last] = /\[Lines 1 to (\d+) of 1000\]$/.exec(first) ?? [];
    const second = await use('read_file', { offset: Number(last) + 1 });
    expect(
      `${first}\n${second}`
        .split('\n')
        .slice(0, 600)
        .filter((line) => !line.startsWith('[')),
    ).toEqual(lines.slice(0, 599));
    await put('y'.repeat(50_000));
    expect(await use('read_file', {})).toMatch(/^y{40000}\n\[Line 1 is too long/);
  });
});

it.each([
  ['two\n', 'two\nthree\n', '+1'],
  ['one\ntwo', 'One\ntwo', '+1 -1'],
  ['two\n', '', '-1'],
])('counts the lines of a step as those of its turn: %j for %j', async (text, now, count) => {
  await put('one\ntwo\n');
  await use('edit_file', { old_text: text, new_text: now });
  expect(said).toBe(count);
});

it('tells what changed, and keeps what was there before', async () => {
  await put('one\n');
  await put('key=sk-1\n', 'secret.txt');
  await use('edit_file', { old_text: 'one', new_text: 'two' });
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
  expect(summary?.undo_manifest).toMatchObject([
    { path: 'a.txt', baseline: 'captured' },
    { path: 'secret.txt', baseline: 'unknown', before_blob: '' },
    { path: 'new.txt', baseline: 'did_not_exist', before_blob: '' },
  ]);
  const kept = join(base, 'former', summary?.undo_manifest[0]?.before_blob ?? '');
  expect(await readFile(kept, 'utf8')).toBe('one\n');
});
