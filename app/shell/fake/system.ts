/*
 * Replaces services of the operating system with objects in memory: dialogs, opening of addresses
 * and paths, sealing of secrets, theme and resume events. A test sets answers, a failure or the
 * availability before the tested code calls in, and reads the recorded calls afterwards.
 */
import { Emitter } from '../emitter';
import type {
  FileDialogOptions,
  FolderDialogOptions,
  KeyStoreUnavailableError,
  MessageBoxOptions,
  SaveDialogOptions,
  ShellDialogs,
  ShellOpener,
  ShellSecrets,
  ShellTheme,
  ThemeSource,
} from '../system';
import type { ShellWindow } from '../window';

/** Fake dialogs that return the prepared answers in order, and behave as if canceled when none are left. */
export class FakeDialogs implements ShellDialogs {
  readonly folderAnswers: (string | null)[] = [];
  readonly fileAnswers: string[][] = [];
  readonly saveAnswers: (string | null)[] = [];
  readonly messageAnswers: number[] = [];
  /**
   * The four dialog methods share this list, so it keeps the order across different kinds of
   * dialogs.
   */
  readonly shown: {
    options: FileDialogOptions | FolderDialogOptions | SaveDialogOptions | MessageBoxOptions;
    window?: ShellWindow;
  }[] = [];

  async chooseFolder(options: FolderDialogOptions, window?: ShellWindow): Promise<string | null> {
    this.shown.push({ options, window });
    // A prepared null gives the same result as an empty queue, but still uses up one place in it.
    return this.folderAnswers.shift() ?? null;
  }

  async chooseFiles(options: FileDialogOptions, window?: ShellWindow): Promise<string[]> {
    this.shown.push({ options, window });
    return this.fileAnswers.shift() ?? [];
  }

  async chooseSaveFile(options: SaveDialogOptions, window?: ShellWindow): Promise<string | null> {
    this.shown.push({ options, window });
    return this.saveAnswers.shift() ?? null;
  }

  async showMessage(options: MessageBoxOptions, window?: ShellWindow): Promise<number> {
    this.shown.push({ options, window });
    // `??` keeps a prepared 0. With the answers [0] and a `cancelButton` of 1, the first call
    // returns 0 and the second returns 1.
    return this.messageAnswers.shift() ?? options.cancelButton;
  }
}

export class FakeOpener implements ShellOpener {
  readonly openedUrls: string[] = [];
  readonly openedPaths: string[] = [];
  readonly revealedPaths: string[] = [];
  /** The error that all calls throw, or null if they succeed. */
  failure: Error | null = null;

  openUrl = (url: string) => this.open(this.openedUrls, url);
  openPath = (path: string) => this.open(this.openedPaths, path);
  revealPath = (path: string) => this.open(this.revealedPaths, path);

  /**
   * Being async, it reports `failure` as a rejected promise instead of throwing at the caller. A
   * failed call isn't recorded.
   */
  private async open(list: string[], what: string): Promise<void> {
    if (this.failure) throw this.failure;
    list.push(what);
  }
}

const SEAL = 'sealed:';

const keyStoreAway = (): KeyStoreUnavailableError =>
  Object.assign(new Error('The operating system’s key store is not available.'), {
    code: 'key_store_away' as const,
  });

export class FakeSecrets implements ShellSecrets {
  /** Whether the key store is available. Set it to false to simulate one that is locked or missing. */
  available = true;

  whenReady = () => Promise.resolve();
  isAvailable = () => this.available;

  seal(text: string): Uint8Array {
    if (!this.available) throw keyStoreAway();
    // The inner Base64 encodes the text's UTF-8 bytes: "hi" becomes the bytes of "sealed:aGk=".
    return Buffer.from(SEAL + Buffer.from(text).toString('base64'));
  }

  unseal(sealed: Uint8Array): string {
    const text = Buffer.from(sealed).toString();
    // Comes before the prefix check, so while the store is away even foreign data fails with
    // `key_store_away`.
    if (!this.available) throw keyStoreAway();
    if (!text.startsWith(SEAL)) throw new Error('The text was encrypted with a different key.');
    return Buffer.from(text.slice(SEAL.length), 'base64').toString();
  }
}

export class FakeTheme extends Emitter<{ changed: [] }> implements ShellTheme {
  readonly hasSystemChanged = false;
  private chosen: ThemeSource = 'system';

  get source(): ThemeSource {
    return this.chosen;
  }

  /**
   * Emits only if the darkness changes, so the old value has to be read before the assignment.
   * Going from "system" to "light" is silent, since both count as not dark, while "light" to
   * "dark" emits.
   */
  set source(source: ThemeSource) {
    const before = this.prefersDark();
    this.chosen = source;
    if (this.prefersDark() !== before) this.emit('changed');
  }

  prefersDark = () => this.chosen === 'dark';
}

export class FakePowerMonitor extends Emitter<{ resume: [] }> {}
