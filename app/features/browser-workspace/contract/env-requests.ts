export interface EnvVarSpec {
  name: string;
  description: string;
  example: string;
  required?: boolean;
  secret: boolean;
}

/** What the window is told of a variable: never its value. */
interface AskedEnvVar extends EnvVarSpec {
  /** Stands in the file already, or in that of the project's own folder. */
  isKnown: boolean;
}

/** Values that a chat's agent needs in an environment file and may not see. */
export interface PendingEnvRequest {
  version: number;
  requestId: string;
  conversationId: string;
  workspaceId: string;
  /** As the agent wrote it. */
  envFilePath: string;
  vars: EnvVarSpec[];
  createdAt: string;
  updatedAt: string;
}

export interface AskedEnvRequest extends PendingEnvRequest {
  vars: AskedEnvVar[];
}

/** The user's answer, by names alone, until the chat's agent has been told. */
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
  /** Known ones that stay as they are. */
  kept?: string[];
}

export type EnvRequestAnswer =
  | { success: true; written: string[]; skipped: string[] }
  | { success: false; written: string[]; skipped: string[]; code?: string; error: string };

export interface WaitingChat {
  conversationId: string;
  /** Where its agent works. */
  projectPath: string;
}

export interface EnvRequestChange {
  conversationId: string;
  request: AskedEnvRequest | null;
}
