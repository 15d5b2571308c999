import type { LocalToolExecutor } from 'vostrel-sidecar-runtime/services/desktop-tool-bridge';

/** A tool as the runtime's models are told of it. */
export interface DesktopToolDefinition {
  /** The member of the tool request that carries its arguments. */
  name: string;
  description: string;
  owner: 'desktop';
  capability: {
    type: string;
    version: string;
    isolation_mode: 'desktop_owned';
    operations?: string[];
  };
  /** A JSON schema of the arguments. */
  input_schema: Record<string, unknown>;
}

/** Tools of one part of the application; some are there only for some accounts. */
export interface DesktopToolGroup {
  definitions(): DesktopToolDefinition[] | Promise<DesktopToolDefinition[]>;
  /** Answers nothing for a tool that is none of its own. */
  execute: LocalToolExecutor;
}

export interface DesktopTools {
  createDesktopToolDefinitions(): Promise<DesktopToolDefinition[]>;
  execute: LocalToolExecutor;
}

/** One list, from which the runtime learns of the tools and by which they are run. */
export function createDesktopTools(
  groups: readonly DesktopToolGroup[],
  toolCallConversationOwners: Map<string, string>,
): DesktopTools {
  return {
    createDesktopToolDefinitions: async () =>
      (await Promise.all(groups.map((group) => group.definitions()))).flat(),
    async execute(request, context) {
      try {
        for (const group of groups) {
          const result = await group.execute(request, context);
          if (result) return result;
        }
        return null;
      } finally {
        toolCallConversationOwners.delete(request.toolCallId);
      }
    },
  };
}
