/*
 * Gives agents the technologies chosen for the project and the user's preferred stacks for new
 * projects. The two sources are read independently, and a missing one is replaced by a sentence
 * that says what to do or that there is none.
 */
import { readFile } from 'node:fs/promises';
import { z } from 'zod';
import { SETTING } from '../../../base/common/setting-names';
import { defineTool, truncateMiddle } from './agent-tool';
import { readText } from './project-files';

const DECISION_PATH = 'docs/tech-stack.md';

export const techStackTool = defineTool({
  name: 'resolve_tech_stack',
  description:
    "Read which technologies the project uses, and the user's list of tech stacks for new projects. Use this before you choose technologies for something new.",
  onlyReads: true,
  input: z.object({}),
  view: () => ({ verb: 'Read', target: 'the tech stack' }),
  async run(_, { folder }) {
    // Any failure to read counts as “no decision”. An empty file still counts as decided, because
    // only null is checked below.
    const decision = await readText(folder, DECISION_PATH).catch(() => null);
    // Read on each call, so a changed setting applies without creating the tool again.
    const catalogPath = process.env[SETTING.stackCatalogPath];
    const catalog = catalogPath ? await readFile(catalogPath, 'utf8').catch(() => null) : null;
    // Each text is shortened separately, so a long decision can't push out the catalog.
    const text = [
      decision === null
        ? `The project has no ${DECISION_PATH}. Use the technologies that the project already uses. If you need others, choose them together with the user, then create ${DECISION_PATH} and list them there.`
        : `Use the technologies chosen for this project in ${DECISION_PATH}:\n${truncateMiddle(decision)}`,
      catalog === null
        ? 'The user has no preferred tech stacks for new projects.'
        : `The user's list of tech stacks for new projects:\n${truncateMiddle(catalog)}`,
    ].join('\n\n');
    return { text, summary: decision === null ? 'not decided' : 'decided' };
  },
});
