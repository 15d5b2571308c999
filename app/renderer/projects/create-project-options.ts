export interface CreateProjectOptions {
  /** Begins a chat that gets a preview running. */
  setupDevEnvironment: boolean;
  /** An earlier try may have made that chat already. */
  resumesSetup?: boolean;
  /** The agents of its new chats ask before they do anything, until the user chooses otherwise. */
  asksFirst?: boolean;
  displayName?: string;
  /** Where the user wants its code kept. */
  sourceProvider?: 'vostrel' | 'github';
}
