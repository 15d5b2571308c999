export interface RepositoryInput {
  provider: 'github' | 'managed';
  argv: string[];
  /** The text that the command reads from standard input. */
  stdin?: string;
}

export interface RepositoryInvocationResult {
  stdout: string;
  stderr: string;
  exit_code: number | null;
  /** "unknown" if the command may have changed something, but its end wasn't confirmed. */
  invocation_status: 'completed' | 'not_started' | 'unknown';
  persisted_output_path?: string;
  persisted_output_size?: number;
}
