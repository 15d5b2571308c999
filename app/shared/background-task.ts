/** A command that an agent runs in the background. Times are in ISO 8601, or empty if unknown. */
export interface BackgroundTaskSummary {
  taskId: string;
  taskType: string;
  /** The status of the command: "running", "completed", "failed" or "killed". */
  status: string;
  projectPath: string;
  command: string;
  description: string;
  startedAt: string;
  endedAt: string;
  /** Valid only if `hasExitCode` is true. */
  exitCode: number;
  hasExitCode: boolean;
  output: string;
  stdout: string;
  stderr: string;
  outputTruncated: boolean;
  persistedOutputPath: string;
  persistedOutputSize: number;
  observedOutputSize: number;
  terminalReason: string;
  cwd: string;
  conversationId: string;
}

export interface TaskOutputChunk {
  taskId: string;
  conversationId: string;
  /** The output, encoded as Base64. */
  chunk: string;
  fromStderr: boolean;
  observedOutputSize: number;
}

export interface TaskEvent {
  event:
    | { $case: 'started'; started: { task: BackgroundTaskSummary } }
    | { $case: 'statusChanged'; statusChanged: { task: BackgroundTaskSummary } }
    | { $case: 'terminal'; terminal: { task: BackgroundTaskSummary } }
    | { $case: 'outputAppended'; outputAppended: TaskOutputChunk };
}

/** The state of a pull request that is linked to a task on the project's task board. */
export interface TaskPullRequestObservationRecord {
  taskId: string;
  taskVersion: number;
  repositoryFullName: string;
  number: number;
  available: boolean;
  state: string | null;
  merged: boolean;
  mergedAt: string | null;
  mergeCommitSha: string | null;
  headSha: string | null;
  url: string | null;
  title: string | null;
  observedAt: string | null;
  errorCode: string | null;
  message: string | null;
}

export type TaskPullRequestObservationQuery = Pick<
  TaskPullRequestObservationRecord,
  'taskId' | 'taskVersion' | 'repositoryFullName' | 'number'
>;
