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
import type { CheckoutState } from '../checkout-state';
import {
  getCommandIds,
  findFinalAnswer,
  type RecordedPrompt,
  type MemoryEntry,
  parseMemoryEntry,
  createModelMessages,
} from './memory-entries';

/**
 * Each entry is a line that begins with its line break: what a kill or a full disk left of the line
 * before it spoils no other, and nothing has to be mended before writing on.
 */
const lineOf = (entry: MemoryEntry): string => `\n${JSON.stringify(entry)}`;

export interface MemoryStore {
  /** The folder of all conversations. */
  folder: string;
  /** Nothing secret may lie on the disk. */
  redact(text: string): string;
  log(message: string): void;
}

/** Ids come from outside and may hold anything. */
function pathOf({ folder }: MemoryStore, conversationId: string): string {
  return join(folder, `${createHash('sha256').update(conversationId).digest('hex')}.jsonl`);
}

/** The runtime's own record of a conversation: a log that only grows, until a shorter one replaces it. */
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
    const entries = text.split('\n').flatMap((line) => (line ? (parseMemoryEntry(line) ?? []) : []));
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

  /** What the model was told of the chat's checkout, as far as it still knows. */
  get checkout(): CheckoutState {
    return Object.assign({}, ...this.#entries.map((one) => one.type === 'heard' && one.checkout));
  }

  messages(): ModelMessage[] {
    return createModelMessages(this.#entries);
  }

  /**
   * Takes in the turns of which this runtime knows nothing, since they ran elsewhere or before its time.
   * They come before the prompt: one that was heard already has all that came before it.
   */
  async addMissingTurns(history: PastTurn[], prompt = ''): Promise<void> {
    const known = new Set(this.#entries.flatMap(getCommandIds));
    if (known.has(prompt)) return;
    const missing = history.filter(({ command_id }) => !known.has(command_id));
    await this.add(...missing.map((turn) => ({ type: 'told' as const, ...turn })));
  }

  /**
   * Takes in the prompt of a turn. One that is there already was begun by a runtime that ended before
   * anybody heard of it: then the work goes on where it stood, or here is its answer. The project's rules
   * come with it when they are new.
   */
  async addPrompt(prompt: RecordedPrompt, rules: string | null = null): Promise<string | null> {
    const last = this.#entries.findLast((entry) => entry.type === 'heard');
    if (last?.command_id === prompt.command_id) return findFinalAnswer(this.#entries);
    const known = this.#entries.findLast((entry) => entry.type === 'rules')?.text ?? '';
    if (rules !== null && rules !== known) await this.add({ type: 'rules', text: rules });
    await this.add({ type: 'heard', ...prompt });
    return null;
  }

  /** Returns when the entries are on their way to the disk, where the end of this process spares them. */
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

  /** What an abandoned tool still has to say after the turn's end is not heard. */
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

  /** The work goes on with what is in memory where the disk refuses. */
  #write(work: () => Promise<void>): Promise<void> {
    this.#written = this.#written.then(work).catch((error: Error) => {
      this.#store.log(`memory not written: ${error.message}`);
    });
    return this.#written;
  }
}
