import { SIGN_IN_TOKEN } from './sign-in-tokens';

const REDACTED = '[redacted]';

/** Patterns for credentials that can be recognized by their format. */
const CREDENTIALS = [
  /sk-(?:proj-)?[\w-]{20,}/g,
  /\bsk_(?:live|test)_[A-Za-z0-9]{20,}\b/g,
  /\bnpm_[A-Za-z0-9]{20,}\b/g,
  /\bAIza[\w-]{20,}\b/g,
  SIGN_IN_TOKEN,
  /\bxox[abeprs]-[A-Za-z0-9-]+\b/gi,
  /\b(?:AKIA|ASIA|AGPA|AIDA|AROA)[A-Z0-9]{16}\b/g,
  // Also matches a key without its end, because a message may be cut off in the middle of a key.
  /-----BEGIN [A-Z0-9 ]*PRIVATE KEY-----[\s\S]*?(?:-----END [A-Z0-9 ]*PRIVATE KEY-----|$)/g,
  /\b(?:postgres(?:ql)?|mysql|mongodb(?:\+srv)?|redis):\/\/[^\s"'<>]+/gi,
];

const SECRET_NAME =
  '(?:secret|token|password|passwd|pwd|credential|api[_-]?key|private[_-]?key|client[_-]?secret|service[_-]?role)';

/**
 * Matches credentials that can be recognized only by the text before them, such as "password=". The first group
 * contains this text, which is kept in the message.
 */
const NAMED_CREDENTIALS = [
  /((?:proxy-)?authorization\s*:\s*bearer\s+)[\w.~+/=-]{8,}/gi,
  /(\bbearer\s+)[\w.~+/=-]{8,}/gi,
  // Matches the credentials in a URL: a user name with a password, or a single token.
  /(\bhttps?:\/\/)[^\s/?#]+(?=@)/gi,
  /(\b(?:api[_-]?key|token|password|secret)=)\S+/gi,
  /((?:x-)?api-?key\s*[:=]\s*)[\w.~+/=-]{8,}/gi,
  // Limits the length of each match, because unlimited patterns would take very long on a long text without
  // credentials.
  new RegExp(`(\\b${SECRET_NAME}[\\w -]{0,200}[=:]\\s*)[A-Za-z0-9][^\\s"',}]{11,}`, 'gi'),
  new RegExp(`(\\b\\w*${SECRET_NAME}\\w{0,200}\\s*=\\s*)[A-Za-z0-9][^\\s"'#]{11,}`, 'gi'),
];

/**
 * Replaces all credentials in a message with "[redacted]", because messages of services and programs may quote their
 * input.
 */
export function redactSecrets(text: string): string {
  const withoutCredentials = CREDENTIALS.reduce(
    (result, pattern) => result.replace(pattern, REDACTED),
    text,
  );
  return NAMED_CREDENTIALS.reduce(
    (result, pattern) => result.replace(pattern, `$1${REDACTED}`),
    withoutCredentials,
  );
}
