/*
 * Defines a tool that puts a finished document of the project into the user's timeline. A run
 * opens the file inside the project folder to learn its size, refuses an empty one, and only then
 * hands the path, title and size to the timeline.
 */
import { realpath } from 'node:fs/promises';
import { basename, relative } from 'node:path';
import { z } from 'zod';
import { defineTool } from './agent-tool';
import { openFileInside, resolvePathInside, ToolRefusal } from './contained-path';

export const handOverTool = defineTool({
  name: 'hand_over_document',
  description:
    'Show the user a finished document of the project. Use this for documents that they asked you to write, such as a report or a design, not for code.',
  input: z.object({
    file_path: z.string().min(1),
    title: z.string().trim().max(200).default(''),
  }),
  view: ({ file_path }) => ({ verb: 'Show', target: file_path }),
  async run({ file_path, title }, { folder, timeline }) {
    const file = await openFileInside(folder, file_path);
    // Closes the file even when `stat` fails, so that a failed call leaves no open handle.
    const { size } = await file.stat().finally(() => file.close());
    if (size === 0)
      throw new ToolRefusal(`${file_path} is empty. Write the document before you show it.`);
    const path = relative(await realpath(folder), await resolvePathInside(folder, file_path));
    // The schema trims the title, so one of only spaces counts as missing here, and `docs/plan.md`
    // is then shown as `plan.md`.
    timeline.showDocument({ path, title: title || basename(path), size });
    return { text: `The user can now see ${path}.` };
  },
});
