type Arguments = Record<string, unknown>;

/** "ArrowUp" and "test_id" as they stand in the names of enum members. */
function memberWord(word: unknown): string {
  return String(word)
    .replace(/([a-z])([A-Z])/g, '$1_$2')
    .toUpperCase();
}

/** Arguments that agents give as a word, and the enum whose member the wire wants. */
const ENUM_ARGUMENTS: Record<string, string> = {
  button: 'BROWSER_MOUSE_BUTTON',
  key: 'BROWSER_PRESS_KEY',
  condition: 'BROWSER_WAIT_CONDITION',
  load_state: 'BROWSER_LOAD_STATE',
};

/** What the tools' descriptions promise for arguments left out, where the wire would read another value. */
const DEFAULTS: Record<string, Arguments> = {
  browser_open: { focus: true },
  browser_click: { button: 'left' },
};

/** An agent's arguments for a desktop tool in the form in which the desktop reads them. */
export function desktopToolArguments(
  toolName: string,
  input: Arguments,
  conversationId: string,
  projectPath: string,
): Arguments {
  const args: Arguments = { ...DEFAULTS[toolName], ...input };
  if (toolName.startsWith('browser_')) {
    for (const [name, prefix] of Object.entries(ENUM_ARGUMENTS)) {
      if (args[name] !== undefined) args[name] = `${prefix}_${memberWord(args[name])}`;
    }
    const { locator_kind, locator_value, locator_name, exact, index, ...others } = args;
    if (locator_kind !== undefined || locator_value !== undefined) {
      others.locator = {
        kind: `BROWSER_LOCATOR_KIND_${memberWord(locator_kind ?? 'unspecified')}`,
        value: locator_value,
        name: locator_name,
        exact: exact ?? true,
        index,
      };
    }
    return { ...others, conversation_id: conversationId, project_path: projectPath || undefined };
  }
  // The last word on whom the call is for is never the model's.
  return { ...args, conversation_id: conversationId, project_path: projectPath || undefined };
}
