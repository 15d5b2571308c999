/*
 * Lists project files for the model in one of two ways. Without a glob it reads a single folder
 * directly, and with one it lets ripgrep search everything below the path. Both ways yield an
 * array of names, which is then sorted, cut to the limit and joined into one text.
 */
import { readdir } from 'node:fs/promises';
import { z } from 'zod';
import { defineTool } from './agent-tool';
import { resolvePathInside, ToolRefusal } from './contained-path';
import { searchWithRipgrep } from './run-ripgrep';

async function namesIn(folder: string, path: string): Promise<string[]> {
  const resolvedPath = await resolvePathInside(folder, path);
  // Turns the two mistakes a model can make with a path into refusals that name the path as it was
  // given. Other errors are passed on unchanged.
  const entries = await readdir(resolvedPath, { withFileTypes: true }).catch((error: unknown) => {
    const { code } = error as NodeJS.ErrnoException;
    if (code === 'ENOENT') throw new ToolRefusal(`${path} does not exist.`);
    if (code === 'ENOTDIR') throw new ToolRefusal(`${path} is not a folder.`);
    throw error;
  });
  // A symbolic link to a folder gets no slash, because `isDirectory` describes the link itself.
  return entries
    .filter(({ name }) => name !== '.git')
    .map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name));
}

export const listTool = defineTool({
  name: 'list_files',
  description:
    'List the files and folders in a folder of the project. With a glob, list all matching files below it, except ignored ones.',
  onlyReads: true,
  input: z.object({
    path: z.string().default('.').describe('The folder, relative to the project.'),
    glob: z.string().optional().describe('Such as "*.ts" or "src/**/*.test.ts".'),
    limit: z.int().min(1).max(5_000).default(500).describe('Maximum entries.'),
  }),
  view: ({ path, glob }) => ({
    verb: 'List',
    target: glob ? `${glob}${path === '.' ? '' : ` in ${path}`}` : path,
  }),
  async run({ path, glob, limit }, { folder, signal }) {
    let names: string[];
    let isCut = false;
    if (glob) {
      const scope = { path, glob };
      // `--null` ends each path with a zero byte, which no file name can contain, whereas a line
      // break can be part of one.
      const output = await searchWithRipgrep(folder, scope, ['--files', '--null'], signal);
      names = output.records.map(output.pathOf).filter((name) => name !== null);
      isCut = output.isCut;
    } else {
      names = await namesIn(folder, path);
    }
    // Sorting comes before the cut, so the names shown are the first in order of character codes,
    // with capitals before small letters.
    const shownNames = names.sort().slice(0, limit);
    const hiddenCount = names.length - shownNames.length;
    // With 7 names and a limit of 5, the last line is `[2 more]`. The line without a number is for
    // a search that was cut short although all names received fit the limit.
    if (hiddenCount > 0) shownNames.push(`[${hiddenCount} more]`);
    else if (isCut) shownNames.push('[There are more.]');
    return {
      text: shownNames.join('\n') || (glob ? 'No files match.' : 'The folder is empty.'),
      summary: `${names.length} items`,
    };
  },
});
