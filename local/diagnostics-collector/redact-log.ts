import { redactSecrets } from '../../base/common/redact-secrets';

const REDACTED = '[redacted]';
const SECRET_NAME =
  '(?:secret|token|passw(?:or)?d|passphrase|credential|api[_-]?key|private[_-]?key)';
const NAMED = `[\\w-]{0,80}${SECRET_NAME}[\\w-]{0,80}`;

/** What logs show besides the credentials that messages quote: values as a program prints them. */
const PATTERNS: readonly (readonly [RegExp, string])[] = [
  // Access tokens that say who their owner is.
  [/\beyJ[\w-]+\.[\w-]+(?:\.[\w-]*)?/g, REDACTED],
  // Keys of the message server.
  [/\bS[AUOCNX][A-Z2-7]{54,}\b/g, REDACTED],
  // A key that is printed line by line has no beginning that tells it.
  [/[A-Za-z0-9+/]{64,}={0,2}/g, REDACTED],
  // A text inside a text, then a text, after the name of something secret.
  [
    new RegExp(`(${NAMED}(?:\\\\["'])?\\s*[:=]\\s*\\\\(["']))(?:(?!\\\\\\2).)+`, 'gi'),
    `$1${REDACTED}`,
  ],
  [
    new RegExp(`(${NAMED}["']?\\s*[:=]\\s*(["'\`]))(?:\\\\.|(?!\\2)[^\\\\])+`, 'gis'),
    `$1${REDACTED}`,
  ],
  // A password can be short, and without quotes.
  [
    /((?<![\w-])[\w-]{0,80}(?:passw(?:or)?d|passphrase|secret)\s*[:=]\s*)[^\s"'`,;&)}\]]+/gi,
    `$1${REDACTED}`,
  ],
  [/((?<![\w-])[\w-]{0,80}(?:token|api[_-]?key)=)[^\s"'`,;&)}\]]+/gi, `$1${REDACTED}`],
  [/(\bauthorization["']?\s*[:=]\s*["'`]?(?:basic|digest|token)\s+)[^"'`\r\n]+/gi, `$1${REDACTED}`],
  [/(\b(?:set-)?cookie["']?\s*:\s*["'`]?)[^"'`\r\n]+/gi, `$1${REDACTED}`],
  // Bounded, and begun at a word's beginning: a long text is read once.
  [/(?<![\w.+%-])[\w.+%-]{1,64}?(?:@|%40)(?:[\w-]{1,63}\.){1,8}[a-z]{2,24}\b/gi, '[e-mail]'],
  [/(?:\/home|\/Users)\/[^/\s:;,'"`)\]}]+/g, '~'],
  [/\b[a-z]:(?:\\+|\/)Users(?:\\+|\/)[^\\/\s:;,'"`)\]}]+/gi, '~'],
];

/** Takes keys, tokens, passwords, e-mail addresses and home folders out of a log's message. */
export function redactLog(message: string, homeFolder = ''): string {
  const ownHome = homeFolder.length > 1 ? message.replaceAll(homeFolder, '~') : message;
  return PATTERNS.reduce(
    (text, [pattern, replacement]) => text.replace(pattern, replacement),
    redactSecrets(ownHome),
  );
}
