/*
 * Directs each call to the file object of its account, which is created on first use and then
 * kept, so that all calls for an account share the same memory and write queue. The files report
 * their write results back, and the store passes on those that matter.
 */
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import type { KeptTexts, TextChanges } from '../../shared/channels/kept-texts';
import { KeptTextFile } from './kept-text-file';

/** Keeps the drafts and other remembered texts of each account in a file of its own. */
export class KeptTextStore {
  private readonly files = new Map<string, KeptTextFile>();
  private isSaved = true;

  constructor(
    private readonly folder: string,
    private readonly onSavingChanged: (isSaved: boolean) => void,
  ) {}

  read = (accountId: string): Promise<KeptTexts> => this.fileOf(accountId).read();

  keep = (accountId: string, changes: TextChanges): Promise<void> =>
    this.fileOf(accountId).keep(changes);

  save = (accountId: string): Promise<boolean> => this.fileOf(accountId).save();

  /** Returns whether quitting the application now would lose unsent text. */
  async wouldLoseUnsentText(): Promise<boolean> {
    // Covers the accounts used since the store was created; others have nothing pending.
    const losses = await Promise.all(
      [...this.files.values()].map((file) => file.wouldLoseUnsentText()),
    );
    return losses.includes(true);
  }

  async close(): Promise<void> {
    await Promise.all([...this.files.values()].map((file) => file.save()));
  }

  private fileOf(accountId: string): KeptTextFile {
    const existingFile = this.files.get(accountId);
    if (existingFile) return existingFile;
    // Hashing gives a name of 32 hex digits whatever the ID contains, so `../bob` stays inside the
    // folder.
    const digest = createHash('sha256').update(accountId).digest('hex').slice(0, 32);
    const file = new KeptTextFile(join(this.folder, `${digest}.jsonl`), (isSaved) => {
      // Repeated successes are silent. Failures are passed on each time, and so is the first
      // success after one.
      if (isSaved && this.isSaved) return;
      this.isSaved = isSaved;
      this.onSavingChanged(isSaved);
    });
    this.files.set(accountId, file);
    return file;
  }
}
