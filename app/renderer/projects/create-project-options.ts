export interface CreateProjectOptions {
  /** Whether to start a chat in which an agent sets up the project and starts a preview. */
  setupDevEnvironment: boolean;
  mayReuseSetupChat?: boolean;
  /** Whether agents in new chats ask before each change, until the user chooses another permission mode. */
  asksFirst?: boolean;
  displayName?: string;
  /** The git host that the user has chosen for the code. */
  sourceProvider?: 'vostrel' | 'github';
}
