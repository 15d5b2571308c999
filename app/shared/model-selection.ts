/** The model that is selected for a chat, in the format that the cloud service stores. */
export interface ModelSelection {
  provider: string;
  model_id: string;
  effort?: string | null;
}
