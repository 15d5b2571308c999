import type { ProviderFailure } from '../../models/provider-failure';
import type { ConversationMemory } from './conversation-memory';
import { listAttachedFileNames, replaceFilesWithRemark } from './conversation-files';
import type { MemoryEntry } from './memory-entries';

/** Pictures and documents of a conversation that a provider does not take: they are not sent again. */
export class RefusedFiles {
  #before: MemoryEntry[] | null = null;
  #names: string[] = [];
  #sentence = '';

  constructor(private readonly memory: ConversationMemory) {}

  /** What the user reads when it helped; empty while nothing is left out. */
  get notice(): string {
    if (this.#names.length === 0) return '';
    const names = [...new Set(this.#names)].join(', ');
    return `Left out, since the model’s provider refused it: ${names}.${this.#sentence}`;
  }

  /** False when there are no files from that place on. */
  async leaveOut({ details }: ProviderFailure, begin: number): Promise<boolean> {
    const { entries } = this.memory;
    const names = listAttachedFileNames(entries, begin);
    if (names.length === 0) return false;
    this.#before ??= [...entries];
    this.#names.push(...names);
    this.#sentence ||= details.sentence ? ` It says: “${details.sentence}”` : '';
    await this.memory.replace(
      replaceFilesWithRemark(entries, 'was left out: the model’s provider refused it.', begin),
    );
    return true;
  }

  /** It was not the files. */
  async restore(): Promise<void> {
    if (this.#before) await this.memory.replace(this.#before);
  }
}
