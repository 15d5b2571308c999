import type { Emits } from './events';
import type { ShellWindow } from './window';

export interface FolderDialogOptions {
  title: string;
  buttonLabel?: string;
  allowsNewFolder?: boolean;
}

export interface FileDialogOptions {
  title: string;
  allowsSeveral: boolean;
}

export interface SaveDialogOptions {
  title: string;
  suggestedName: string;
}

export interface MessageBoxOptions {
  kind: 'question' | 'warning';
  title: string;
  message: string;
  detail?: string;
  buttons: string[];
  defaultButton: number;
  /** The index of the button that counts as chosen if the user closes the message box. */
  cancelButton: number;
}

/** The dialogs of the operating system. They open in front of the window, if one is given. */
export interface ShellDialogs {
  /** Returns the path of the chosen folder, or null if the user chose none. */
  chooseFolder(options: FolderDialogOptions, window?: ShellWindow): Promise<string | null>;
  /** Returns the paths of the chosen files, or an empty list if the user chose none. */
  chooseFiles(options: FileDialogOptions, window?: ShellWindow): Promise<string[]>;
  chooseSaveFile(options: SaveDialogOptions, window?: ShellWindow): Promise<string | null>;
  /** Returns the index of the chosen button. */
  showMessage(options: MessageBoxOptions, window?: ShellWindow): Promise<number>;
}

/** Opens URLs, files and folders in other programs. The methods reject if the system can't do that. */
export interface ShellOpener {
  openUrl(url: string): Promise<void>;
  openPath(path: string): Promise<void>;
  revealPath(path: string): Promise<void>;
}

/**
 * The error that is thrown while the system's key store is locked or doesn't respond. Encrypted texts aren't
 * lost: they can be decrypted when it is available again.
 */
export interface KeyStoreUnavailableError extends Error {
  code: 'key_store_away';
}

/** Encrypts short texts with a key that is stored for the current user of this computer. */
export interface ShellSecrets {
  /**
   * Resolves when the key has been read, or has turned out to be unavailable for now. Call this before `seal` or
   * `unseal`.
   */
  whenReady(): Promise<void>;
  isAvailable(): boolean;
  /** Encrypts a text. Throws `KeyStoreUnavailableError` if the key isn't available for now. */
  seal(text: string): Uint8Array;
  /**
   * Decrypts a text. Throws `KeyStoreUnavailableError` if the key isn't available for now, or another error if the text
   * can never be decrypted.
   */
  unseal(sealed: Uint8Array): string;
}

export type ThemeSource = 'system' | 'light' | 'dark';

export interface ShellTheme extends Emits<{ changed: [] }> {
  source: ThemeSource;
  prefersDark(): boolean;
  /**
   * Whether the system has switched between light and dark since the application started. A running browser doesn't
   * notice that by itself.
   */
  readonly hasSystemChanged: boolean;
}

export type ShellPower = Emits<{ resume: [] }>;
