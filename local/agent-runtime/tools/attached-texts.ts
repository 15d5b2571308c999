import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { access, readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { z } from 'zod';
import {
  ensurePrivateDirectory,
  removeFileIfPresent,
  writePrivateFileAtomically,
} from '../../../base/node/private-file';
import { type AgentTool, defineTool } from './agent-tool';
import { ToolRefusal } from './contained-path';
import { lineRangeInput, readLineRangeForAgent } from './read-line-range';

const shortDigest = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 16);

/** The attached texts that are too long for a prompt. The agent reads them in parts. */
export class AttachedTexts {
  readonly tool: AgentTool;

  constructor(
    private readonly folder: string,
    /** Removes secrets from a text before it is written to the disk. */
    private readonly redact: (text: string) => string,
  ) {
    this.tool = defineTool({
      name: 'read_attachment',
      description: 'Read lines of a long text that the user attached.',
      onlyReads: true,
      worksInFolder: false,
      input: z.object({
        name: z.string().min(1).describe('Attachment name from the prompt.'),
        ...lineRangeInput,
      }),
      view: ({ name }) => ({ verb: 'Read', target: name }),
      run: async ({ name, ...lines }, { conversationId, signal }) => {
        const path = this.#pathOf(conversationId, name);
        await access(path).catch(() => {
          throw new ToolRefusal(`There is no attached text named ${name}.`);
        });
        const pieces = createReadStream(path, { encoding: 'utf8', signal });
        return await readLineRangeForAgent({ name, pieces }, lines);
      },
    });
  }

  /** Stores a text, and returns its path for use in commands. */
  async save(conversationId: string, name: string, text: string): Promise<string> {
    const path = this.#pathOf(conversationId, name);
    await ensurePrivateDirectory(this.folder);
    await writePrivateFileAtomically(path, this.redact(text));
    return path;
  }

  async remove(conversationId: string): Promise<void> {
    const names = await readdir(this.folder).catch(() => [] as string[]);
    const ownNames = names.filter((name) => name.startsWith(`${shortDigest(conversationId)}-`));
    await Promise.all(ownNames.map((name) => removeFileIfPresent(join(this.folder, name))));
  }

  /**
   * IDs and names come from outside and may contain any characters, so the path contains only hashes and safe
   * characters.
   */
  #pathOf(conversationId: string, name: string): string {
    const plain = basename(name)
      .replace(/[^\w.-]/g, '_')
      .slice(-60);
    return join(this.folder, `${shortDigest(conversationId)}-${shortDigest(name)}-${plain}`);
  }
}
