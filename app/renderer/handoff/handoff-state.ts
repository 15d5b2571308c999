/*
 * Models where a chat runs and turns that into what the window displays. The state combines the
 * last status record with what is known just in this window, such as a move it has started,
 * errors, previews and the readiness of the cloud. One part decides whether and how soon the
 * status is requested again, and another flattens the state into the values of the view. The
 * functions are pure, so the caller must keep the state and run the timer.
 */
import {
  isCloudAuthority,
  isHandoffInFlight,
  type RuntimeHandoffStatus,
} from '../../shared/runtime-handoff';
import type { RuntimeHandoffView } from './runtime-handoff-view';

export interface PreviewState {
  cloudUrl: string | null;
  /** The URL at which the preview can be reached from within the cloud sandbox, such as `http://localhost:3000`. */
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

/**
 * The record may be null while an action is already set, so each reader must handle both
 * independently.
 */
export interface HandoffState {
  record: RuntimeHandoffStatus | null;
  /** Whether to show that the computer on which the chat runs is still being determined. */
  isLocating: boolean;
  /**
   * Whether this window is moving the chat to the cloud ("start") or back to this computer ("return"). Null if it isn't
   * moving the chat.
   */
  action: 'start' | 'return' | null;
  failure: string | null;
  isWaking: boolean;
  wakeError: string | null;
  preview: PreviewState;
  readiness: CloudReadiness;
}

/**
 * The same object is shared by all initial states, so updates must replace it rather than change
 * its fields.
 */
const NO_PREVIEW: PreviewState = {
  cloudUrl: null,
  expectedUrl: null,
  cloudError: null,
  localUrl: null,
  localError: null,
  opensByItself: true,
};

export const createInitialHandoffState = (
  lastKnownStatus: RuntimeHandoffStatus | null,
): HandoffState => ({
  record: lastKnownStatus,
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

/**
 * The cloud may be in charge of the chat while its runtime isn't connected, so both are checked. A
 * missing runtime_connected counts as not connected.
 */
export const isConnected = (record: RuntimeHandoffStatus): boolean =>
  isCloudAuthority(record) && record.runtime_connected === true;

/**
 * Polling goes on after a move has ended if the chat is in the cloud, because its runtime state
 * can still change there.
 */
export const needsHandoffPolling = (record: RuntimeHandoffStatus): boolean =>
  isHandoffInFlight(record) || isCloudAuthority(record);

const SHORT_DELAY_MS = 1000;
const LONG_DELAY_MS = 15_000;
const MAX_DELAY_MS = 30_000;

/** Returns the delay before the handoff status is requested again. It grows with the number of failures. */
export function getHandoffPollDelay(
  status: RuntimeHandoffStatus | null,
  failureCount: number,
): number {
  const isSettled = status !== null && isCloudAuthority(status);
  // A waking runtime is about to change, so it is polled at the short interval like a move or an
  // unknown status.
  const usual =
    isSettled && status.cloud_runtime_state !== 'waking' ? LONG_DELAY_MS : SHORT_DELAY_MS;
  const base = status?.recovery_required ? MAX_DELAY_MS : usual;
  // Doubles with each failure up to the maximum: with a base of 1000, two failures give 4000 and
  // five give 30,000 instead of 32,000. From 15,000, one failure already reaches the maximum, and
  // a status that requires recovery starts there.
  return Math.min(base * 2 ** failureCount, MAX_DELAY_MS);
}

/**
 * Keeps the view's data and drops its functions, so a new data field in the view causes a type
 * error until it is filled in below.
 */
type DisplayedChatHandoff = {
  [Name in keyof RuntimeHandoffView as RuntimeHandoffView[Name] extends (
    ...args: never[]
  ) => unknown
    ? never
    : Name]: RuntimeHandoffView[Name];
};

/**
 * Shown as soon as this window starts a move, in place of the record's phase and message, which
 * may still describe the state before it.
 */
const ACTION_TEXTS = {
  start: { phase: 'securing', message: 'Saving code and preparing the move…' },
  return: { phase: 'resuming_local', message: 'Fetching the saved GitHub commit…' },
} as const;

/**
 * Local values take precedence over the record: an action replaces its phase and message, and a
 * local failure its reason. Without a record, the fields fall back to null or false. Previews are
 * limited to the side where the chat runs; the cloud URL also needs a connected runtime, whereas
 * the cloud error is shown without one.
 */
export function getHandoffStatusForDisplay(handoffState: HandoffState): DisplayedChatHandoff {
  const { record, action, preview, readiness } = handoffState;
  const actionTexts = action && ACTION_TEXTS[action];
  const isInCloud = record !== null && isCloudAuthority(record);
  // Stricter than not being in the cloud: during a move, or without a record, the local preview is
  // hidden too.
  const isLocal = record?.phase === 'idle';
  return {
    locationPending: record === null && handoffState.isLocating,
    phase: actionTexts?.phase ?? record?.phase ?? null,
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
    failureReason: handoffState.failure ?? record?.failure_reason ?? null,
    statusMessage: actionTexts?.message ?? record?.status_message ?? null,
    isWaking: handoffState.isWaking,
    wakeError: handoffState.wakeError,
    isBusy: action !== null || (record !== null && isHandoffInFlight(record)),
    cloudReady: readiness.isReady,
    cloudRepairing: readiness.isRepairing,
    cloudRequiresUserAuth: readiness.requiresUserAuth,
    cloudReadinessChecking: readiness.isChecking,
    cloudReadinessError: readiness.error,
    cloudPreviewUrl: record && isConnected(record) ? preview.cloudUrl : null,
    cloudPreviewError: isInCloud ? preview.cloudError : null,
    localPreviewUrl: isLocal ? preview.localUrl : null,
    localPreviewError: isLocal ? preview.localError : null,
    previewAutoOpen: preview.opensByItself,
  };
}
