/** Which model works for a conversation, as the cloud service stores it. */
export interface ModelSelection {
  provider: string;
  model_id: string;
  effort?: string | null;
}
