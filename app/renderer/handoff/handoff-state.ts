import {
  isCloudAuthority,
  isHandoffInFlight,
  type RuntimeHandoffStatus,
} from '../../shared/runtime-handoff';
import type { RuntimeHandoffView } from './runtime-handoff-view';

export interface PreviewState {
  cloudUrl: string | null;
  /** What the app itself takes for its address there. */
  expectedUrl: string | null;
  cloudError: string | null;
  localUrl: string | null;
  localError: string | null;
  opensByItself: boolean;
}

export interface CloudReadiness {
  isReady: boolean;
  isRepairing: boolean;
  requiresUserAuth: boolean;
  isChecking: boolean;
  error: string | null;
}

export interface HandoffState {
  record: RuntimeHandoffStatus | null;
  /** The first answer takes longer than anybody would notice. */
  isLocating: boolean;
  /** What this window does itself. */
  action: 'start' | 'return' | null;
  failure: string | null;
  isWaking: boolean;
  wakeError: string | null;
  preview: PreviewState;
  readiness: CloudReadiness;
}

const NO_PREVIEW: PreviewState = {
  cloudUrl: null,
  expectedUrl: null,
  cloudError: null,
  localUrl: null,
  localError: null,
  opensByItself: true,
};

export const createHandoffState = (record: RuntimeHandoffStatus | null): HandoffState => ({
  record,
  isLocating: false,
  action: null,
  failure: null,
  isWaking: false,
  wakeError: null,
  preview: NO_PREVIEW,
  readiness: {
    isReady: false,
    isRepairing: false,
    requiresUserAuth: false,
    isChecking: false,
    error: null,
  },
});

export const isConnected = (record: RuntimeHandoffStatus): boolean =>
  isCloudAuthority(record) && record.runtime_connected === true;

export const needsHandoffPolling = (record: RuntimeHandoffStatus): boolean =>
  isHandoffInFlight(record) || isCloudAuthority(record);

const SOON_MS = 1000;
const LATER_MS = 15_000;
const LATEST_MS = 30_000;

/** After how long the record is read again; a service that fails is left alone for longer. */
export function pollDelay(record: RuntimeHandoffStatus | null, failures: number): number {
  const isSettled = record !== null && isCloudAuthority(record);
  const usual = isSettled && record.cloud_runtime_state !== 'waking' ? LATER_MS : SOON_MS;
  const base = record?.recovery_required ? LATEST_MS : usual;
  return Math.min(base * 2 ** failures, LATEST_MS);
}

type Facts = {
  [Name in keyof RuntimeHandoffView as RuntimeHandoffView[Name] extends (
    ...args: never[]
  ) => unknown
    ? never
    : Name]: RuntimeHandoffView[Name];
};

const ACTIONS = {
  start: { phase: 'securing', message: 'Saving code and preparing the move…' },
  return: { phase: 'resuming_local', message: 'Fetching the saved GitHub commit…' },
} as const;

export function viewOf(state: HandoffState): Facts {
  const { record, action, preview, readiness } = state;
  const own = action && ACTIONS[action];
  const isInCloud = record !== null && isCloudAuthority(record);
  const isHere = record?.phase === 'idle';
  return {
    locationPending: record === null && state.isLocating,
    phase: own?.phase ?? record?.phase ?? null,
    direction: record?.direction ?? null,
    origin: record?.origin ?? null,
    runtimeConnected: record?.runtime_connected ?? false,
    cloudRuntimeState: record?.cloud_runtime_state ?? null,
    recoveryRequired: record?.recovery_required ?? false,
    safeToClose: record?.safe_to_close ?? false,
    migrationMessage: record?.migration_required
      ? (record.compatibility_message ??
        'This cloud session needs GitHub recovery before returning locally.')
      : null,
    failureReason: state.failure ?? record?.failure_reason ?? null,
    statusMessage: own?.message ?? record?.status_message ?? null,
    isWaking: state.isWaking,
    wakeError: state.wakeError,
    isBusy: action !== null || (record !== null && isHandoffInFlight(record)),
    cloudReady: readiness.isReady,
    cloudRepairing: readiness.isRepairing,
    cloudRequiresUserAuth: readiness.requiresUserAuth,
    cloudReadinessChecking: readiness.isChecking,
    cloudReadinessError: readiness.error,
    cloudPreviewUrl: record && isConnected(record) ? preview.cloudUrl : null,
    cloudPreviewError: isInCloud ? preview.cloudError : null,
    localPreviewUrl: isHere ? preview.localUrl : null,
    localPreviewError: isHere ? preview.localError : null,
    previewAutoOpen: preview.opensByItself,
  };
}
