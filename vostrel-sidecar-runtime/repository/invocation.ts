/** A command line as an agent writes it. */
export interface RepositoryInput {
  provider: 'github' | 'managed';
  argv: string[];
  /** What a command reads that takes a text from its input. */
  stdin?: string;
}

/** How it went, in the manner of a program in a shell. */
export interface RepositoryInvocationResult {
  stdout: string;
  stderr: string;
  exit_code: number | null;
  /** "unknown" when it may have had effects that nobody saw. */
  invocation_status: 'completed' | 'not_started' | 'unknown';
  persisted_output_path?: string;
  persisted_output_size?: number;
}
