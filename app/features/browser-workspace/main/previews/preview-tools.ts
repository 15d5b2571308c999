/*
 * Turns the preview tools' calls into calls of PreviewService and its outcomes into results for
 * agents. Each result carries a success flag, the preview's state and an error, and failures that
 * are foreseen here come back as results with a code. The state is read from the workspace record
 * after the service has finished, so these methods depend on the service updating that same record
 * rather than replacing it.
 */
import type {
  PreviewConfigureParams,
  PreviewConfigureResult,
  PreviewRunResult,
  PreviewRuntimeState,
  PreviewStatusResult,
  PreviewStopResult,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/preview';
import { getErrorMessage } from '../../../../../base/common/message-of';
import { type BrowserError, emptyBrowserError } from '../../contract/browser-url';
import { isPortConflict } from '../../contract/previews';
import type { BrowserWorkspaceRecord } from '../browser-workspace-types';
import { buildPreviewConfigFromToolParams } from './configuration/config-from-tool';
import type { PreviewStartOptions } from './preview-operations';
import type { PreviewService } from './preview-service';

/** Builds the description of a workspace's preview that agents receive. */
function buildPreviewRuntimeState({
  previewConfig,
  previewRuntime,
}: BrowserWorkspaceRecord): PreviewRuntimeState {
  // Null values become '' or 0 in the result. A lastExitCode of 0 can therefore mean a clean exit
  // or no exit at all, and phase has to tell them apart. Before the first run the configured
  // address stands in for the actual one.
  const { phase, expectedUrl, lastError, lastExitCode, logsTail } = previewRuntime;
  return {
    phase,
    expectedUrl: expectedUrl ?? previewConfig?.expectedUrl ?? '',
    lastError: lastError ?? '',
    lastExitCode: lastExitCode ?? 0,
    logsTail,
    configured: previewConfig !== null,
  };
}

/**
 * For calls that have no workspace to describe. The reason is in lastError, so an agent can tell
 * this from a project whose preview is just not configured.
 */
export const createUnavailablePreviewState = (): PreviewRuntimeState => ({
  phase: 'unconfigured',
  expectedUrl: '',
  lastError: 'Project browser context is unavailable.',
  lastExitCode: 0,
  logsTail: [],
  configured: false,
});

/**
 * Success follows from the missing error alone, so the two can't disagree. The error field is
 * filled with an empty error when there is none.
 */
const createResult = (workspace: BrowserWorkspaceRecord, error: BrowserError | null = null) => ({
  success: error === null,
  state: buildPreviewRuntimeState(workspace),
  error: error ?? emptyBrowserError(),
});

/** Implements the tools with which agents control a project's preview. */
export class PreviewTools {
  constructor(private readonly previews: PreviewService) {}

  async configurePreviewToolTarget(
    workspace: BrowserWorkspaceRecord,
    params: PreviewConfigureParams,
  ): Promise<PreviewConfigureResult> {
    const { canonicalProjectPath } = workspace;
    const { value, error } = buildPreviewConfigFromToolParams(canonicalProjectPath, params);
    // A refused configuration is not saved, and the result shows the earlier state unchanged.
    if (error) return createResult(workspace, error);
    await this.previews.persistPreviewConfig(workspace, value);
    return createResult(workspace);
  }

  async runPreviewToolTarget(
    workspace: BrowserWorkspaceRecord,
    restart: boolean,
    options: PreviewStartOptions,
  ): Promise<PreviewRunResult> {
    const { workspaceId } = workspace;
    if (!workspace.previewConfig) {
      return createResult(workspace, {
        code: 'preview_not_configured',
        message: 'Preview is not configured. Call preview_configure first.',
      });
    }
    try {
      if (restart) await this.previews.restartPreview(workspaceId, options);
      else await this.previews.runPreview(workspaceId, options);
    } catch (error) {
      // A recorded restoration error supplies a more exact code, but the message is still that of
      // the exception just caught.
      const { code = 'preview_run_failed' } =
        this.previews.environment.restorationErrors.get(workspaceId) ?? {};
      return createResult(workspace, { code, message: getErrorMessage(error) });
    }
    // A start may also end without an exception, so the phase decides. With phase 'failed' and a
    // lastError that is no port conflict, the agent gets preview_run_failed and that text.
    const { phase, lastError } = workspace.previewRuntime;
    if (phase === 'running') return createResult(workspace);
    return createResult(workspace, {
      code: isPortConflict(lastError) ? 'preview_port_conflict' : 'preview_run_failed',
      message: lastError || 'Preview did not reach running.',
    });
  }

  async stopPreviewToolTarget(workspace: BrowserWorkspaceRecord): Promise<PreviewStopResult> {
    const failed = (message: string) =>
      createResult(workspace, { code: 'preview_stop_failed', message });
    try {
      await this.previews.stopPreview(workspace.workspaceId);
    } catch (error) {
      return failed(getErrorMessage(error));
    }
    // Stopping can likewise fail without an exception, in which case the record's phase says so.
    const { phase, lastError } = workspace.previewRuntime;
    return phase === 'failed' ? failed(lastError ?? '') : createResult(workspace);
  }

  async previewStatusToolTarget(workspace: BrowserWorkspaceRecord): Promise<PreviewStatusResult> {
    // Must come first, because the check may change the record that the result is built from.
    await this.previews.checkStatus(workspace);
    return createResult(workspace);
  }
}
