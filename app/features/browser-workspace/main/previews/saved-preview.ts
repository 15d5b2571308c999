import { isAbsolute } from 'node:path';
import { isRecord } from '../../../../../base/common/is-record';
import { canonicalFolder } from '../../../../../base/node/canonical-path';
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

/** Its folder may have another real path by now, which voids the approval of a shell command. */
export function readSavedRecipe(saved: unknown): PreviewConfig | null {
  if (!isRecord(saved) || !isRecord(saved.readinessCheck) || !Array.isArray(saved.args))
    return null;
  const { cwd, command, expectedUrl } = saved;
  if (!isText(cwd) || !isText(command) || !isText(expectedUrl)) return null;
  const recipe = saved as unknown as PreviewConfig;
  return isAbsolute(cwd) ? { ...recipe, cwd: canonicalFolder(cwd) } : recipe;
}

/** No server of an earlier run is known to this one. */
export function readSavedRuntime(saved: unknown): PreviewRuntimeRecord {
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
