import { request } from '../../../shared/channels/channel';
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
  /** A sentence for the user. */
  error: string;
}

/** How a preview is started, without anything that only one computer knows. */
export interface PortablePreviewConfig {
  version: 1;
  /** "." for the project's own folder. */
  cwdRelative: string;
  /** The program's name, and what it is given. */
  argv: string[];
  env?: Record<string, string>;
  expectedUrl: string;
  readinessCheck: PreviewReadinessCheck;
}

/** What the cloud service says of a sandbox's preview, unchanged. */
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
      /** It is the address that was granted before. */
      reused: boolean;
    }
  | HandoffFailure;

export interface CloudPreviewStartRequest {
  conversationId: string;
  projectPath?: string | null;
  workspaceId?: string | null;
  /** The recipe of the preview on this computer. */
  previewConfig?: PreviewConfig | null;
  /** It takes the place of the one that the cloud has. */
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
      /** False where the project has no preview. */
      available: boolean;
      state?: BrowserWorkspaceStateSnapshot | null;
      localUrl?: string | null;
      error?: string;
    }
  | (HandoffFailure & { available?: undefined; localUrl?: undefined });

/** Previews that run in a cloud sandbox. */
export const CLOUD_PREVIEW_IPC = {
  connect: request<[target: { conversationId: string }], CloudPreviewConnectAnswer>(
    'cloudPreview:connect',
    1,
  ),
  disconnect: request<[conversationId: string], { success: true }>('cloudPreview:disconnect', 1),
  start: request<[start: CloudPreviewStartRequest], CloudPreviewSnapshot>('cloudPreview:start', 1),
  snapshot: request<[conversationId: string], CloudPreviewSnapshot>('cloudPreview:snapshot', 1),
  restoreLocal: request<[restore: CloudPreviewRestoreRequest], CloudPreviewRestoreAnswer>(
    'cloudPreview:restoreLocal',
    1,
  ),
};

export type HandoffReadinessAnswer =
  | { success: true; readiness: RuntimeHandoffReadiness; retryable: boolean }
  | (HandoffFailure & { retryable: boolean; requiresUserAuth?: true });

export interface RuntimeHandoffStartRequest {
  conversationId: string;
  /** The chat's checkout. */
  projectPath: string;
  /** The session of the agent runtime here. */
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
      /** The checkout that has the work now. */
      projectPath: string;
    }
  /** With a record the return can simply be asked for again. */
  | (HandoffFailure & { retryable?: true; handoff?: RuntimeHandoffStatus; projectPath?: string });

/** Moving a conversation's work between this computer and a cloud sandbox. */
export const RUNTIME_HANDOFF_IPC = {
  readiness: request<[], HandoffReadinessAnswer>('runtimeHandoff:readiness', 0),
  start: request<[start: RuntimeHandoffStartRequest], RuntimeHandoffStartAnswer>(
    'runtimeHandoff:start',
    1,
  ),
  resumeLocal: request<[resume: RuntimeHandoffResumeRequest], RuntimeHandoffResumeAnswer>(
    'runtimeHandoff:resumeLocal',
    1,
  ),
};
