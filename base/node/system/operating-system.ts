import type { ChildProcess } from 'node:child_process';

/** A socket that waits for connections, as one of the processes that hold it. */
export interface PreviewListener {
  /** 0 where nobody may see whose it is. */
  pid: number;
  group: number;
  /** May stand for all addresses of its kind: "0.0.0.0" or "::". */
  address: string;
  port: number;
}

export interface PreviewProcessIdentity {
  pid: number;
  parent: number;
  started: string;
  /** A real path. */
  cwd: string;
  /** Its arguments, with a blank between them. */
  command: string;
}

/** What previews need to know of this computer's processes, and do with them. */
export interface OperatingSystem {
  previewListeners(port?: number): Promise<PreviewListener[]>;
  /** Null for one that is gone, or that nobody may look at. */
  previewProcess(pid: number): Promise<PreviewProcessIdentity | null>;
  /** Whether all of them are held by the process, its group or its descendants. */
  ownsListeners(leader: number, listeners: readonly PreviewListener[]): Promise<boolean>;
  /** Fails while anything that the child started goes on. */
  terminatePreviewProcessTree(child: ChildProcess, graceMs: number): Promise<void>;
}

export const hasExited = ({ exitCode, signalCode }: ChildProcess): boolean =>
  exitCode !== null || signalCode !== null;
