export interface EnvVarSpec {
  name: string;
  description: string;
  example: string;
  required?: boolean;
  secret: boolean;
}

/** A requested variable, as the window sees it. Never includes the value. */
interface DisplayedEnvVar extends EnvVarSpec {
  /** Whether the variable already has a value. */
  isKnown: boolean;
}

/**
 * An agent's request for values that the user should enter into an environment file. The agent never sees the values.
 */
export interface PendingEnvRequest {
  version: number;
  requestId: string;
  conversationId: string;
  workspaceId: string;
  /** The path of the environment file, as the agent specified it. */
  envFilePath: string;
  vars: EnvVarSpec[];
  createdAt: string;
  updatedAt: string;
}

export interface DisplayedEnvRequest extends PendingEnvRequest {
  vars: DisplayedEnvVar[];
}

/** The user's answer to a request for environment values, without the values. Kept until the agent has received it. */
export interface PendingEnvResumption {
  version: number;
  conversationId: string;
  requestId: string;
  written: string[];
  skipped: string[];
}

export interface EnvRequestDismissal {
  conversationId: string;
  requestId: string;
}

export interface EnvRequestSubmission extends EnvRequestDismissal {
  values: Record<string, string>;
  skipped: string[];
  kept?: string[];
}

export type EnvRequestAnswer =
  | { success: true; written: string[]; skipped: string[] }
  | { success: false; written: string[]; skipped: string[]; code?: string; error: string };

export interface WaitingChat {
  conversationId: string;
  /** The folder in which the chat's agent works. */
  projectPath: string;
}

export interface EnvRequestChange {
  conversationId: string;
  request: DisplayedEnvRequest | null;
}
