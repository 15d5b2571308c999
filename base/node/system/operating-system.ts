import type { ChildProcess } from 'node:child_process';

export interface PreviewListener {
  /** The process ID, or 0 if the system doesn't show it. */
  pid: number;
  group: number;
  /** The address on which the socket listens. "0.0.0.0" and "::" stand for all addresses. */
  address: string;
  port: number;
}

export interface PreviewProcessIdentity {
  pid: number;
  parent: number;
  started: string;
  /** The working directory, as a real path without symbolic links. */
  cwd: string;
  /** The program and its arguments, separated by spaces. */
  command: string;
}

/** The functions that previews use to find and end processes. Each operating system has its own implementation. */
export interface PreviewProcessManager {
  previewListeners(port?: number): Promise<PreviewListener[]>;
  /** Returns information that identifies a process, or null if it has ended or can't be inspected. */
  previewProcess(pid: number): Promise<PreviewProcessIdentity | null>;
  /** Returns whether all listeners belong to the process `leader`, its process group or its descendants. */
  ownsListeners(leader: number, listeners: readonly PreviewListener[]): Promise<boolean>;
  /** Ends a process and everything that it has started. Throws an error if something is still running afterwards. */
  terminatePreviewProcessTree(child: ChildProcess, graceMs: number): Promise<void>;
}

export const hasExited = ({ exitCode, signalCode }: ChildProcess): boolean =>
  exitCode !== null || signalCode !== null;
