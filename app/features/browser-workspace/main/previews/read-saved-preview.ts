import { isAbsolute } from 'node:path';
import { isRecord } from '../../../../../base/common/is-record';
import { getCanonicalFolder } from '../../../../../base/node/canonical-path';
import type { PreviewConfig, PreviewRuntimeRecord } from '../../contract/previews';

export const createDefaultPreviewState = (updatedAt = new Date()): PreviewRuntimeRecord => ({
  phase: 'unconfigured',
  expectedUrl: null,
  lastError: null,
  lastExitCode: null,
  logsTail: [],
  updatedAt: updatedAt.toISOString(),
});

const isText = (value: unknown): value is string => typeof value === 'string';

/**
 * Reads a saved preview configuration, or returns null if it is invalid. If the real path of its folder has changed
 * since, the approval of its shell command is no longer valid.
 */
export function readSavedPreviewConfig(saved: unknown): PreviewConfig | null {
  if (!isRecord(saved) || !isRecord(saved.readinessCheck) || !Array.isArray(saved.args))
    return null;
  const { cwd, command, expectedUrl } = saved;
  if (!isText(cwd) || !isText(command) || !isText(expectedUrl)) return null;
  const config = saved as unknown as PreviewConfig;
  return isAbsolute(cwd) ? { ...config, cwd: getCanonicalFolder(cwd) } : config;
}

/** Reads the saved state of a preview. A server that was running when the application ended counts as stopped. */
export function readSavedPreviewRuntime(saved: unknown): PreviewRuntimeRecord {
  const initial = createDefaultPreviewState(new Date(0));
  const runtime = isRecord(saved)
    ? ({ ...initial, ...saved, logsTail: [] } as PreviewRuntimeRecord)
    : initial;
  if (runtime.phase !== 'running' && runtime.phase !== 'starting') return runtime;
  return {
    ...runtime,
    phase: 'stopped',
    lastError: 'Preview was terminated on previous app exit or crash.',
    updatedAt: new Date().toISOString(),
  };
}
