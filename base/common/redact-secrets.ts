import { SIGN_IN_TOKEN } from './git-token-form';

const REDACTED = '[redacted]';

/** Credentials that can be told by their look alone. */
const CREDENTIALS = [
  /sk-(?:proj-)?[\w-]{20,}/g,
  /\bsk_(?:live|test)_[A-Za-z0-9]{20,}\b/g,
  /\bnpm_[A-Za-z0-9]{20,}\b/g,
  /\bAIza[\w-]{20,}\b/g,
  SIGN_IN_TOKEN,
  /\bxox[abeprs]-[A-Za-z0-9-]+\b/gi,
  /\b(?:AKIA|ASIA|AGPA|AIDA|AROA)[A-Z0-9]{16}\b/g,
  // A message can be cut off inside a key.
  /-----BEGIN [A-Z0-9 ]*PRIVATE KEY-----[\s\S]*?(?:-----END [A-Z0-9 ]*PRIVATE KEY-----|$)/g,
  /\b(?:postgres(?:ql)?|mysql|mongodb(?:\+srv)?|redis):\/\/[^\s"'<>]+/gi,
];

const SECRET_NAME =
  '(?:secret|token|password|passwd|pwd|credential|api[_-]?key|private[_-]?key|client[_-]?secret|service[_-]?role)';

/** Credentials that are told by the words before them, which stay. */
const NAMED_CREDENTIALS = [
  /((?:proxy-)?authorization\s*:\s*bearer\s+)[\w.~+/=-]{8,}/gi,
  /(\bbearer\s+)[\w.~+/=-]{8,}/gi,
  // A name and a password, or a token alone.
  /(\bhttps?:\/\/)[^\s/?#]+(?=@)/gi,
  /(\b(?:api[_-]?key|token|password|secret)=)\S+/gi,
  /((?:x-)?api-?key\s*[:=]\s*)[\w.~+/=-]{8,}/gi,
  // The bounds keep a long text without a credential from being read again from each of its words.
  new RegExp(`(\\b${SECRET_NAME}[\\w -]{0,200}[=:]\\s*)[A-Za-z0-9][^\\s"',}]{11,}`, 'gi'),
  new RegExp(`(\\b\\w*${SECRET_NAME}\\w{0,200}\\s*=\\s*)[A-Za-z0-9][^\\s"'#]{11,}`, 'gi'),
];

/** Messages of services and programs can quote what they were given: no credential in it may be shown. */
export function redactSecrets(text: string): string {
  const withoutCredentials = CREDENTIALS.reduce(
    (result, form) => result.replace(form, REDACTED),
    text,
  );
  return NAMED_CREDENTIALS.reduce(
    (result, form) => result.replace(form, `$1${REDACTED}`),
    withoutCredentials,
  );
}
