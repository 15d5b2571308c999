import { createHash } from 'node:crypto';
import { type FileHandle, open, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { ModelMessage } from 'ai';
import {
  ensurePrivateDirectory,
  removeFileIfPresent,
  writePrivateFileAtomically,
} from '../../../../base/node/private-file';
import type { PastTurn } from '../../../runtime-link';
import type { CheckoutDescription } from '../checkout-state';
import {
  createModelMessages,
  findFinalAnswer,
  getCommandIds,
  type MemoryEntry,
  parseMemoryEntry,
  type RecordedPrompt,
} from './memory-entries';

/**
 * Returns the line for an entry. The line break comes first, so that the next entry stays readable if a crash cuts off
 * a line.
 */
const lineOf = (entry: MemoryEntry): string => `\n${JSON.stringify(entry)}`;

export interface MemoryStore {
  /** The folder with the files of all conversations. */
  folder: string;
  /** Removes secrets from a text before it is written to the disk. */
  redact(text: string): string;
  log(message: string): void;
}

/**
 * Returns the path of a conversation's file. Its name is a hash, because IDs come from outside and may contain any
 * characters.
 */
function pathOf({ folder }: MemoryStore, conversationId: string): string {
  return join(folder, `${createHash('sha256').update(conversationId).digest('hex')}.jsonl`);
}

/**
 * The runtime's own record of a conversation. New entries are appended to a file. When the conversation gets too long
 * for the model, a shortened version replaces the file.
 */
export class ConversationMemory {
  readonly #store: MemoryStore;
  readonly #path: string;
  readonly #entries: MemoryEntry[];
  #file: FileHandle | null = null;
  #written: Promise<void> = Promise.resolve();
  #closed = false;

  private constructor(store: MemoryStore, path: string, entries: MemoryEntry[]) {
    this.#store = store;
    this.#path = path;
    this.#entries = entries;
  }

  static async open(store: MemoryStore, conversationId: string): Promise<ConversationMemory> {
    const path = pathOf(store, conversationId);
    const text = await readFile(path, 'utf8').catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'ENOENT') store.log(`memory not read: ${error.message}`);
      return '';
    });
    const entries = text
      .split('\n')
      .flatMap((line) => (line ? (parseMemoryEntry(line) ?? []) : []));
    return new ConversationMemory(store, path, entries);
  }

  static async forget(store: MemoryStore, conversationId: string): Promise<void> {
    await removeFileIfPresent(pathOf(store, conversationId)).catch((error: Error) => {
      store.log(`memory not removed: ${error.message}`);
    });
  }

  get entries(): readonly MemoryEntry[] {
    return this.#entries;
  }

  /** What the model has been told about the state of the chat's checkout. */
  get checkout(): CheckoutDescription {
    return Object.assign({}, ...this.#entries.map((one) => one.type === 'heard' && one.checkout));
  }

  messages(): ModelMessage[] {
    return createModelMessages(this.#entries);
  }

  /**
   * Adds earlier turns that this record lacks, such as those from another computer. Does nothing if the record already
   * contains `prompt`, because earlier turns can't be inserted before it.
   */
  async addMissingTurns(history: PastTurn[], prompt = ''): Promise<void> {
    const knownIds = new Set(this.#entries.flatMap(getCommandIds));
    if (knownIds.has(prompt)) return;
    const missing = history.filter(({ command_id }) => !knownIds.has(command_id));
    await this.add(...missing.map((turn) => ({ type: 'told' as const, ...turn })));
  }

  /**
   * Adds a turn's prompt to the conversation. If the turn has already been completed, returns its final answer instead.
   */
  async addPrompt(prompt: RecordedPrompt, rules: string | null = null): Promise<string | null> {
    const lastPrompt = this.#entries.findLast((entry) => entry.type === 'heard');
    if (lastPrompt?.command_id === prompt.command_id) return findFinalAnswer(this.#entries);
    const knownRules = this.#entries.findLast((entry) => entry.type === 'rules')?.text ?? '';
    if (rules !== null && rules !== knownRules) await this.add({ type: 'rules', text: rules });
    await this.add({ type: 'heard', ...prompt });
    return null;
  }

  /** Adds entries and waits until they are written to the file, so that they survive the end of this process. */
  async add(...entries: MemoryEntry[]): Promise<void> {
    if (this.#closed || entries.length === 0) return;
    this.#entries.push(...entries);
    const text = this.#store.redact(entries.map(lineOf).join(''));
    await this.#write(async () => {
      if (!this.#file) {
        await ensurePrivateDirectory(this.#store.folder);
        this.#file = await open(this.#path, 'a', 0o600);
      }
      await this.#file.appendFile(text);
    });
  }

  async replace(entries: MemoryEntry[]): Promise<void> {
    if (this.#closed) return;
    this.#entries.splice(0, this.#entries.length, ...entries);
    const text = this.#store.redact(entries.map(lineOf).join(''));
    await this.#write(async () => {
      await this.#file?.close();
      this.#file = null;
      await ensurePrivateDirectory(this.#store.folder);
      await writePrivateFileAtomically(this.#path, text);
    });
  }

  /**
   * Closes the record. Later entries are ignored, such as those of a tool that is still running after the turn was
   * stopped.
   */
  async close(): Promise<void> {
    this.#closed = true;
    await this.#write(async () => {
      try {
        await this.#file?.sync();
      } finally {
        await this.#file?.close();
      }
    });
  }

  /** Runs one write after the other. If writing fails, the entries are kept only in memory. */
  #write(work: () => Promise<void>): Promise<void> {
    this.#written = this.#written.then(work).catch((error: Error) => {
      this.#store.log(`memory not written: ${error.message}`);
    });
    return this.#written;
  }
}
