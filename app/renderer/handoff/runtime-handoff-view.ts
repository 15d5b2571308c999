import type { HandoffDirection, RuntimeHandoffPhase } from '../../shared/runtime-handoff';
import { createInitialHandoffState, getHandoffStatusForDisplay } from './handoff-state';

export interface RuntimeHandoffView {
  /** Whether it is still being determined where the conversation runs. */
  locationPending: boolean;
  phase: RuntimeHandoffPhase | null;
  direction: HandoffDirection | null;
  origin: unknown;
  runtimeConnected: boolean;
  /** The state of the cloud sandbox, such as "waking", "stopping" or "degraded". */
  cloudRuntimeState: string | null;
  recoveryRequired: boolean;
  safeToClose: boolean;
  /** Explains why a chat in an older type of cloud sandbox can't be moved directly back to this computer. */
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
  /** Whether the preview opens automatically when it is available. */
  previewAutoOpen: boolean;

  wakeAgent(): Promise<void>;
  /** Requests the preview's address again, and returns it. */
  refreshPreview(): Promise<string | null>;
  refreshStatus(): Promise<void>;
  retryRecovery(): Promise<void>;
  retryCloudReadiness(): Promise<void>;
  /** Moves the chat to a cloud sandbox. Returns warnings for the user. */
  shiftToVm(
    conversationId: string,
    projectPath: string,
    localOriginRuntimeId: string,
  ): Promise<string[]>;
  /** Moves the chat back to this computer. Returns warnings for the user. */
  resumeLocal(conversationId: string, localOriginRuntimeId: string): Promise<string[]>;
}

export const IDLE_HANDOFF_VIEW: RuntimeHandoffView = {
  ...getHandoffStatusForDisplay(createInitialHandoffState(null)),
  wakeAgent: async () => {},
  refreshPreview: async () => null,
  refreshStatus: async () => {},
  retryRecovery: async () => {},
  retryCloudReadiness: async () => {},
  shiftToVm: async () => [],
  resumeLocal: async () => [],
};
