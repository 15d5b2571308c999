import { createRequestChannel } from '../../../shared/channels/channel';
import type {
  RuntimeHandoffReadiness,
  RuntimeHandoffStatus,
} from '../../../shared/runtime-handoff';
import type { BrowserWorkspaceStateSnapshot } from '../../browser-workspace/contract/browser-workspace';
import type {
  PreviewConfig,
  PreviewReadinessCheck,
} from '../../browser-workspace/contract/previews';

interface HandoffFailure {
  success: false;
  /** A message for the user. */
  error: string;
}

/** The configuration of a preview, without anything that depends on a certain computer. */
export interface PortablePreviewConfig {
  version: 1;
  /** The working directory relative to the project, or "." for the project folder itself. */
  cwdRelative: string;
  /** The program's name, followed by its arguments. */
  argv: string[];
  env?: Record<string, string>;
  expectedUrl: string;
  readinessCheck: PreviewReadinessCheck;
}

/** The state of a sandbox's preview, exactly as the cloud service has returned it. */
export type CloudPreviewSnapshot =
  | {
      success: true;
      available?: boolean;
      state?: { phase?: string; expectedUrl?: string | null; lastError?: string | null } | null;
      config?: PortablePreviewConfig | null;
    }
  | HandoffFailure;

type CloudPreviewConnectAnswer =
  | {
      success: true;
      previewUrl: string;
      expiresAt: string;
      reused: boolean;
    }
  | HandoffFailure;

export interface CloudPreviewStartRequest {
  conversationId: string;
  projectPath?: string | null;
  workspaceId?: string | null;
  /** The configuration of the preview on this computer. */
  previewConfig?: PreviewConfig | null;
  /** Whether to replace the configuration in the cloud with the one of this computer. */
  useLocalConfig?: boolean;
}

export interface CloudPreviewRestoreRequest {
  workspaceId: string;
  projectPath: string;
  config?: PortablePreviewConfig | null;
}

export type CloudPreviewRestoreAnswer =
  | {
      success: boolean;
      /** Whether the project has a preview. */
      available: boolean;
      state?: BrowserWorkspaceStateSnapshot | null;
      localUrl?: string | null;
      error?: string;
    }
  | (HandoffFailure & { available?: undefined; localUrl?: undefined });

/** Requests about previews that run in a cloud sandbox. */
export const CLOUD_PREVIEW_IPC = {
  connect: createRequestChannel<[target: { conversationId: string }], CloudPreviewConnectAnswer>(
    'cloudPreview:connect',
    1,
  ),
  disconnect: createRequestChannel<[conversationId: string], { success: true }>(
    'cloudPreview:disconnect',
    1,
  ),
  start: createRequestChannel<[start: CloudPreviewStartRequest], CloudPreviewSnapshot>(
    'cloudPreview:start',
    1,
  ),
  snapshot: createRequestChannel<[conversationId: string], CloudPreviewSnapshot>(
    'cloudPreview:snapshot',
    1,
  ),
  restoreLocal: createRequestChannel<
    [restore: CloudPreviewRestoreRequest],
    CloudPreviewRestoreAnswer
  >('cloudPreview:restoreLocal', 1),
};

export type HandoffReadinessAnswer =
  | { success: true; readiness: RuntimeHandoffReadiness; retryable: boolean }
  | (HandoffFailure & { retryable: boolean; requiresUserAuth?: true });

export interface RuntimeHandoffStartRequest {
  conversationId: string;
  /** The folder of the chat's checkout. */
  projectPath: string;
  /** The ID of the agent runtime's session on this computer. */
  localOriginRuntimeId: string;
}

export type RuntimeHandoffStartAnswer =
  { success: true; handoff: RuntimeHandoffStatus; warnings: string[] } | HandoffFailure;

export interface RuntimeHandoffResumeRequest {
  conversationId: string;
  projectPath?: string | null;
  localOriginRuntimeId: string;
}

export type RuntimeHandoffResumeAnswer =
  | {
      success: true;
      handoff: RuntimeHandoffStatus;
      /** The folder on this computer in which the chat continues. */
      projectPath: string;
    }
  | (HandoffFailure & { retryable?: true; handoff?: RuntimeHandoffStatus; projectPath?: string });

/** Requests that move a conversation's work to a cloud sandbox, or back to this computer. */
export const RUNTIME_HANDOFF_IPC = {
  readiness: createRequestChannel<[], HandoffReadinessAnswer>('runtimeHandoff:readiness', 0),
  start: createRequestChannel<[start: RuntimeHandoffStartRequest], RuntimeHandoffStartAnswer>(
    'runtimeHandoff:start',
    1,
  ),
  resumeLocal: createRequestChannel<
    [resume: RuntimeHandoffResumeRequest],
    RuntimeHandoffResumeAnswer
  >('runtimeHandoff:resumeLocal', 1),
};
