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
  /** The answer when the box is closed without a choice. */
  cancelButton: number;
}

/** The system's own dialogs, in front of the window when one is given. */
export interface ShellDialogs {
  /** The chosen folder, or null. */
  chooseFolder(options: FolderDialogOptions, window?: ShellWindow): Promise<string | null>;
  /** The chosen files; none when the dialog is closed without a choice. */
  chooseFiles(options: FileDialogOptions, window?: ShellWindow): Promise<string[]>;
  chooseSaveFile(options: SaveDialogOptions, window?: ShellWindow): Promise<string | null>;
  /** The number of the chosen button. */
  showMessage(options: MessageBoxOptions, window?: ShellWindow): Promise<number>;
}

/** Hands things over to other programs; fails when the system refuses. */
export interface ShellOpener {
  openUrl(url: string): Promise<void>;
  openPath(path: string): Promise<void>;
  revealPath(path: string): Promise<void>;
}

/** The key store is locked or does not answer for now: what it would open is not lost. */
export interface KeyStoreAway extends Error {
  code: 'key_store_away';
}

/** Seals short texts with a key that the system keeps for this user. */
export interface ShellSecrets {
  /**
   * Settles once the key is at hand, or is known not to be for now. Wait for it before sealing or
   * unsealing: the windows open meanwhile.
   */
  whenReady(): Promise<void>;
  isAvailable(): boolean;
  /** Fails with `KeyStoreAway`. */
  seal(text: string): Uint8Array;
  /** Fails with `KeyStoreAway`, or with another error when this user's key will never open it. */
  unseal(sealed: Uint8Array): string;
}

export type ThemeSource = 'system' | 'light' | 'dark';

export interface ShellTheme extends Emits<{ changed: [] }> {
  source: ThemeSource;
  prefersDark(): boolean;
  /** The system has gone from light to dark or back, and said so: browsers don't notice by themselves. */
  readonly hasSystemChanged: boolean;
}

export type ShellPower = Emits<{ resume: [] }>;
