import { redactSecrets } from '../../base/common/redact-secrets';

const REDACTED = '[redacted]';
const SECRET_NAME =
  '(?:secret|token|passw(?:or)?d|passphrase|credential|api[_-]?key|private[_-]?key)';
const NAMED = `[\\w-]{0,80}${SECRET_NAME}[\\w-]{0,80}`;

/**
 * The patterns for secrets and personal data that `redactSecrets` doesn't remove, with their replacements. They match
 * values as they appear in program output, for example `password: 'abc'`.
 */
const PATTERNS: readonly (readonly [RegExp, string])[] = [
  // JSON Web Tokens (JWTs), which also contain their owner's identity.
  [/\beyJ[\w-]+\.[\w-]+(?:\.[\w-]*)?/g, REDACTED],
  // Private keys of NATS, the message server.
  [/\bS[AUOCNX][A-Z2-7]{54,}\b/g, REDACTED],
  // Long Base64 text, such as a line of a private key.
  [/[A-Za-z0-9+/]{64,}={0,2}/g, REDACTED],
  // Matches values such as `"password": "…"`, also with escaped quotes.
  [
    new RegExp(`(${NAMED}(?:\\\\["'])?\\s*[:=]\\s*\\\\(["']))(?:(?!\\\\\\2).)+`, 'gi'),
    `$1${REDACTED}`,
  ],
  [
    new RegExp(`(${NAMED}["']?\\s*[:=]\\s*(["'\`]))(?:\\\\.|(?!\\2)[^\\\\])+`, 'gis'),
    `$1${REDACTED}`,
  ],
  [
    /((?<![\w-])[\w-]{0,80}(?:passw(?:or)?d|passphrase|secret)\s*[:=]\s*)[^\s"'`,;&)}\]]+/gi,
    `$1${REDACTED}`,
  ],
  [/((?<![\w-])[\w-]{0,80}(?:token|api[_-]?key)=)[^\s"'`,;&)}\]]+/gi, `$1${REDACTED}`],
  [/(\bauthorization["']?\s*[:=]\s*["'`]?(?:basic|digest|token)\s+)[^"'`\r\n]+/gi, `$1${REDACTED}`],
  [/(\b(?:set-)?cookie["']?\s*:\s*["'`]?)[^"'`\r\n]+/gi, `$1${REDACTED}`],
  // Matches email addresses. The limited lengths, and the start at the beginning of a word, keep the search of long
  // texts fast.
  [/(?<![\w.+%-])[\w.+%-]{1,64}?(?:@|%40)(?:[\w-]{1,63}\.){1,8}[a-z]{2,24}\b/gi, '[e-mail]'],
  [/(?:\/home|\/Users)\/[^/\s:;,'"`)\]}]+/g, '~'],
  [/\b[a-z]:(?:\\+|\/)Users(?:\\+|\/)[^\\/\s:;,'"`)\]}]+/gi, '~'],
];

/** Removes keys, tokens, passwords, email addresses and home folders from a log message. */
export function redactLog(message: string, homeFolder = ''): string {
  const ownHome = homeFolder.length > 1 ? message.replaceAll(homeFolder, '~') : message;
  return PATTERNS.reduce(
    (text, [pattern, replacement]) => text.replace(pattern, replacement),
    redactSecrets(ownHome),
  );
}
