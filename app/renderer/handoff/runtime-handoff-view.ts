/** What the chat knows of a conversation's agent in the cloud. */
export interface RuntimeHandoffView {
  /** Where the conversation works is being asked for. */
  locationPending: boolean;
  runtimeConnected: boolean;
  /** "waking", "stopping", "degraded" and others. */
  cloudRuntimeState: string | null;
  isWaking: boolean;
  isBusy: boolean;
  cloudPreviewUrl: string | null;
  cloudPreviewError: string | null;
  localPreviewUrl: string | null;
  wakeAgent(): Promise<void>;
  /** Answers the address of the preview. */
  refreshPreview(): Promise<string | null>;
}

/** Of a conversation that never left its computer. */
export const IDLE_HANDOFF_VIEW: RuntimeHandoffView = {
  locationPending: false,
  runtimeConnected: false,
  cloudRuntimeState: null,
  isWaking: false,
  isBusy: false,
  cloudPreviewUrl: null,
  cloudPreviewError: null,
  localPreviewUrl: null,
  wakeAgent: async () => {},
  refreshPreview: async () => null,
};
