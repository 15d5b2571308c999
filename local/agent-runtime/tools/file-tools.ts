import { lstat, mkdir, readdir, realpath } from 'node:fs/promises';
import { basename, dirname, join, relative } from 'node:path';
import { z } from 'zod';
import { draftSuffix, writeFileAtomically } from '../../../base/node/atomic-file';
import { type AgentTool, defineTool, shorten } from './agent-tool';
import { openInside, resolveInside, resolveWritable, ToolRefusal } from './contained-path';

const LARGEST_FILE = 10 * 1024 * 1024;
const DEFAULT_LINES = 2_000;
const LISTED_ENTRIES = 500;

export async function readText(folder: string, path: string): Promise<string> {
  const file = await openInside(folder, path);
  try {
    const { size } = await file.stat();
    if (size > LARGEST_FILE) throw new ToolRefusal(`${path} is larger than 10 MB.`);
    const bytes = await file.readFile();
    if (bytes.includes(0)) throw new ToolRefusal(`${path} is not a text file.`);
    return bytes.toString('utf8');
  } finally {
    await file.close();
  }
}

/** Replaces the file as a whole, so that a full disk or a crash leaves the old content. */
export async function writeText(folder: string, path: string, content: string): Promise<string> {
  const place = await resolveWritable(folder, path);
  const existing = await lstat(place).catch(() => null);
  if (existing && !existing.isFile()) throw new ToolRefusal(`${path} is not a file.`);
  await mkdir(dirname(place), { recursive: true });
  const mode = existing ? existing.mode & 0o7777 : 0o666 & ~process.umask();
  // Hidden from programs that watch the project.
  const draft = join(dirname(place), `.${basename(place)}${draftSuffix()}`);
  await writeFileAtomically(place, content, mode, draft);
  return relative(await realpath(folder), place);
}

function countLines(text: string): number {
  if (text === '') return 0;
  return text.split('\n').length - (text.endsWith('\n') ? 1 : 0);
}

const listFiles = defineTool({
  name: 'list_files',
  description: 'List the files and folders directly in a folder of the project.',
  input: z.object({
    path: z.string().default('.').describe('The folder, relative to the project.'),
  }),
  view: ({ path }) => ({ verb: 'List', target: path }),
  async run({ path }, { folder }) {
    const place = await resolveInside(folder, path);
    const entries = await readdir(place, { withFileTypes: true }).catch((error: unknown) => {
      const { code } = error as NodeJS.ErrnoException;
      if (code === 'ENOENT') throw new ToolRefusal(`${path} does not exist.`);
      if (code === 'ENOTDIR') throw new ToolRefusal(`${path} is not a folder.`);
      throw error;
    });
    const names = entries
      .filter(({ name }) => name !== '.git')
      .map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name))
      .sort();
    const shown = names.slice(0, LISTED_ENTRIES);
    if (names.length > shown.length) shown.push(`[${names.length - shown.length} more]`);
    return { text: shown.join('\n') || 'The folder is empty.', summary: `${names.length} items` };
  },
});

const readFile = defineTool({
  name: 'read_file',
  description: 'Read a text file of the project, whole or a window of its lines.',
  input: z.object({
    file_path: z.string().min(1).describe('Relative to the project.'),
    offset: z.int().min(1).optional().describe('First line to read, counted from 1.'),
    limit: z.int().min(1).optional().describe(`Most lines to read; ${DEFAULT_LINES} if left out.`),
  }),
  view: ({ file_path }) => ({ verb: 'Read', target: file_path }),
  async run({ file_path, offset = 1, limit = DEFAULT_LINES }, { folder }) {
    const text = await readText(folder, file_path);
    const total = countLines(text);
    const lines = text.split('\n').slice(offset - 1, offset - 1 + limit);
    const whole = offset === 1 && total <= limit;
    const note = whole ? '' : `\n[Lines ${offset} to ${offset + lines.length - 1} of ${total}]`;
    return {
      text: text === '' ? 'The file is empty.' : shorten(whole ? text : lines.join('\n')) + note,
      summary: `${whole ? total : lines.length} lines`,
    };
  },
});

const writeFile = defineTool({
  name: 'write_file',
  description: 'Write a text file of the project. An existing file is replaced.',
  input: z.object({
    file_path: z.string().min(1).describe('Relative to the project.'),
    content: z.string(),
  }),
  view: ({ file_path }) => ({
    verb: 'Write',
    target: file_path,
    reach: 'project',
    subject: 'Changes to files of this project',
  }),
  async run({ file_path, content }, { folder, changes }) {
    const before = await readText(folder, file_path).catch(() => '');
    const path = await writeText(folder, file_path, content);
    changes.note(path, before);
    return { text: `Wrote ${path}.`, summary: `${countLines(content)} lines` };
  },
});

const editFile = defineTool({
  name: 'edit_file',
  description:
    'Replace a passage of a text file. The old text must stand in the file exactly once, unless all are to be replaced.',
  input: z.object({
    file_path: z.string().min(1).describe('Relative to the project.'),
    old_text: z.string().min(1),
    new_text: z.string(),
    replace_all: z.boolean().default(false),
  }),
  view: ({ file_path }) => ({
    verb: 'Edit',
    target: file_path,
    reach: 'project',
    subject: 'Changes to files of this project',
  }),
  async run({ file_path, old_text, new_text, replace_all }, { folder, changes }) {
    const text = await readText(folder, file_path);
    const parts = text.split(old_text);
    const found = parts.length - 1;
    if (found === 0) throw new ToolRefusal(`${file_path} does not hold the old text.`);
    if (found > 1 && !replace_all) {
      throw new ToolRefusal(`${file_path} holds the old text ${found} times; give more of it.`);
    }
    const path = await writeText(folder, file_path, parts.join(new_text));
    changes.note(path, text);
    const added = countLines(new_text) * found;
    return {
      text: `Replaced ${found} ${found === 1 ? 'passage' : 'passages'} in ${path}.`,
      summary: `+${added} -${countLines(old_text) * found}`,
    };
  },
});

export const fileTools: AgentTool[] = [listFiles, readFile, writeFile, editFile];
