import type { HandoffDirection, RuntimeHandoffPhase } from '../../shared/runtime-handoff';
import { createHandoffState, viewOf } from './handoff-state';

/** What the chat knows of its conversation's way to the cloud, there, and back. */
export interface RuntimeHandoffView {
  /** Where the conversation works is being asked for. */
  locationPending: boolean;
  phase: RuntimeHandoffPhase | null;
  direction: HandoffDirection | null;
  origin: unknown;
  runtimeConnected: boolean;
  /** "waking", "stopping", "degraded" and others. */
  cloudRuntimeState: string | null;
  recoveryRequired: boolean;
  safeToClose: boolean;
  /** Why an older session can't come back as it is. */
  migrationMessage: string | null;
  failureReason: string | null;
  statusMessage: string | null;
  isWaking: boolean;
  wakeError: string | null;
  isBusy: boolean;

  cloudReady: boolean;
  cloudRepairing: boolean;
  cloudRequiresUserAuth: boolean;
  cloudReadinessChecking: boolean;
  cloudReadinessError: string | null;

  cloudPreviewUrl: string | null;
  cloudPreviewError: string | null;
  localPreviewUrl: string | null;
  localPreviewError: string | null;
  /** The preview on offer may open by itself. */
  previewAutoOpen: boolean;

  wakeAgent(): Promise<void>;
  /** Answers the address of the preview. */
  refreshPreview(): Promise<string | null>;
  refreshStatus(): Promise<void>;
  retryRecovery(): Promise<void>;
  retryCloudReadiness(): Promise<void>;
  /** Takes the chat to the cloud; answers what the user should know of it. */
  shiftToVm(
    conversationId: string,
    projectPath: string,
    localOriginRuntimeId: string,
  ): Promise<string[]>;
  /** Brings it back here. */
  resumeLocal(conversationId: string, localOriginRuntimeId: string): Promise<string[]>;
}

/** Of a conversation that never left its computer. */
export const IDLE_HANDOFF_VIEW: RuntimeHandoffView = {
  ...viewOf(createHandoffState(null)),
  wakeAgent: async () => {},
  refreshPreview: async () => null,
  refreshStatus: async () => {},
  retryRecovery: async () => {},
  retryCloudReadiness: async () => {},
  shiftToVm: async () => [],
  resumeLocal: async () => [],
};
