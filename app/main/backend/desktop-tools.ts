import type { LocalToolExecutor } from 'vostrel-sidecar-runtime/services/desktop-tool-bridge';

/**
 * Describes a tool that the desktop application provides to agents. The agent runtime passes this description to its
 * models.
 */
export interface DesktopToolDefinition {
  /** The tool's name. It is also the name of the field that contains the arguments in a request to run the tool. */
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

/**
 * The tools that one feature of the application, such as the built-in browser, provides to agents. Some tools are only
 * available to some accounts.
 */
export interface DesktopToolGroup {
  definitions(): DesktopToolDefinition[] | Promise<DesktopToolDefinition[]>;
  /** Runs a tool of this group. Returns null if the tool belongs to another group. */
  execute: LocalToolExecutor;
}

export interface DesktopTools {
  createDesktopToolDefinitions(): Promise<DesktopToolDefinition[]>;
  execute: LocalToolExecutor;
}

/** Combines the definitions of all tool groups, and forwards each call to the group that the tool belongs to. */
export function combineDesktopToolGroups(
  groups: readonly DesktopToolGroup[],
  conversationIdByToolCall: Map<string, string>,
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
        conversationIdByToolCall.delete(request.toolCallId);
      }
    },
  };
}
