const LOGIN_SHELL = /^(?:(?:\/usr)?\/bin\/)?(?:bash|zsh|sh|fish)\s+-lc\s+(\S[\s\S]*)$/;
const QUOTED_SCRIPT = /^(?:\S*\/)?(?:ba|z)?sh\s+-l?c\s+('[\s\S]*'|"[\s\S]*")$/;

const isQuotedBy = (quote: string, text: string) =>
  text.length > 1 && text.startsWith(quote) && text.endsWith(quote);

function removeQuotes(script: string): string {
  const content = script.slice(1, -1);
  if (isQuotedBy("'", script)) return content.replaceAll(`'\\''`, "'");
  if (!isQuotedBy('"', script)) return script;
  try {
    return JSON.parse(script);
  } catch {
    return content.replace(/\\(["\\])/g, '$1');
  }
}

/** Returns the script that a command runs in a login shell. Returns any other command unchanged. */
export function unwrapShellCommand(command: string): string {
  const script = LOGIN_SHELL.exec(command.trim())?.[1];
  return script === undefined ? command : removeQuotes(script.trim()).trim();
}

/** Returns the script of a command such as `bash -c 'ls src'`, or the command itself if it has another form. */
export function extractShellScript(command: string): string {
  const script = QUOTED_SCRIPT.exec(command.trim())?.[1];
  return script === undefined ? command : removeQuotes(script);
}

const QUOTED = /'[^']*'|"(?:\\[\s\S]|[^"\\])*"/g;
const SEARCH = /^(?:\S*\/)?(?:rg|grep|egrep|fgrep|ag|ack|git\s+grep)(?=\s|$)/;

/** Returns whether a command only searches. Such a command exits with code 1 if it finds nothing. */
export function isSearchCommand(command: string): boolean {
  const script = extractShellScript(command).replace(QUOTED, '').trim();
  return SEARCH.test(script) && !/&&|[;|\n\r]/.test(script);
}
