import type { ProviderFailure } from '../../models/provider-failure';
import { listAttachedFileNames, replaceAttachmentsWithPlaceholders } from './conversation-files';
import type { ConversationMemory } from './conversation-memory';
import type { MemoryEntry } from './memory-entries';

/** Removes the pictures and documents that a provider has refused, so that later requests don't contain them. */
export class RefusedFiles {
  #before: MemoryEntry[] | null = null;
  #names: string[] = [];
  #sentence = '';

  constructor(private readonly memory: ConversationMemory) {}

  /**
   * A message for the user with the names of the files that the provider has refused. It is empty if there are none.
   */
  get notice(): string {
    if (this.#names.length === 0) return '';
    const names = [...new Set(this.#names)].join(', ');
    return `The model’s provider refused these files, so they were left out: ${names}.${this.#sentence}`;
  }

  async leaveOut({ details }: ProviderFailure, begin: number): Promise<boolean> {
    const { entries } = this.memory;
    const names = listAttachedFileNames(entries, begin);
    if (names.length === 0) return false;
    this.#before ??= [...entries];
    this.#names.push(...names);
    this.#sentence ||= details.sentence ? ` It says: “${details.sentence}”` : '';
    await this.memory.replace(
      replaceAttachmentsWithPlaceholders(
        entries,
        'was left out: the model’s provider refused it.',
        begin,
      ),
    );
    return true;
  }

  async restore(): Promise<void> {
    if (this.#before) await this.memory.replace(this.#before);
  }
}
