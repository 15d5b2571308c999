import type { BackgroundTaskSummary } from '../../../shared/background-task';

/** Creates a background task for tests. The fields in `changes` replace the default values. */
export const createTaskSummary = (
  taskId: string,
  changes: Partial<BackgroundTaskSummary> = {},
): BackgroundTaskSummary => ({
  taskId,
  taskType: 'shell',
  status: 'running',
  projectPath: '/project',
  command: 'npm run dev',
  description: '',
  startedAt: '2026-01-01T10:00:00Z',
  endedAt: '',
  exitCode: 0,
  hasExitCode: false,
  output: '',
  stdout: '',
  stderr: '',
  outputTruncated: false,
  persistedOutputPath: '',
  persistedOutputSize: 0,
  observedOutputSize: 0,
  terminalReason: '',
  cwd: '/project',
  conversationId: 'chat',
  ...changes,
});
