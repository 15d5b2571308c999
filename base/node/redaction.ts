export const MAX_SECRETS = 48;
/** The maximum length of a secret that can be removed from the output of programs. */
export const MAX_SECRET_BYTES = 8192;
/**
 * The maximum length of a secret that counts as short. Short secrets are replaced only where they stand alone,
 * because they also occur within unrelated words.
 */
const MAX_SHORT_LENGTH = 3;
const MARK = '[REDACTED]';
const ENCODED = /%[\da-f]{2}/i;

/** A range in a text. The end is exclusive. */
type TextRange = [start: number, end: number];

/**
 * Converts the letters A to Z to lower case. Other letters stay unchanged, because the lower case of some, such as
 * Greek ones, depends on the letters next to them.
 */
const toLowerCaseAscii = (text: string) =>
  text.replace(/[A-Z]+/g, (letters) => letters.toLowerCase());

interface Rule {
  variant: string;
  /** The text to search for. Percent-encoded text is stored in lower case, so that `%2F` and `%2f` both match. */
  sought: string;
  isEncoded: boolean;
  isShort: boolean;
}

/**
 * How many characters at the beginning of a secret are used to look it up in an index. There can be thousands of
 * secrets, so comparing all of them would take too long.
 */
const LOOKUP_LENGTH = 8;

/** Returns the variants in which a secret may occur in plain text, .env files, URLs, web form data and JSON. */
function getSecretVariants(secret: string): string[] {
  const jsonForm = JSON.stringify(secret).slice(1, -1);
  let urlForm: string;
  try {
    urlForm = encodeURIComponent(secret);
  } catch {
    return [secret, jsonForm];
  }
  const lowerCaseUrlForm = urlForm.replace(/%[\dA-F]{2}/g, (code) => code.toLowerCase());
  const urlForms = [urlForm, lowerCaseUrlForm];
  const webFormForms = urlForms.map((text) => text.replaceAll('%20', '+'));
  const dotenvForm = secret.replaceAll('$', '\\$');
  return [secret, dotenvForm, jsonForm, ...urlForms, ...webFormForms];
}

const WORD_START = String.raw`(?:(?<![\p{L}\p{N}_]|\u001b\[[\d;]*)|(?<=\u001b\[[\d;]*m|\\[nrt]))`;
const WORD_END = String.raw`(?![\p{L}\p{N}_])`;

function createPattern({ variant, isEncoded, isShort }: Rule): RegExp {
  const literal = variant.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');
  const form = isShort ? `${WORD_START}${literal}${WORD_END}` : literal;
  return new RegExp(form, `g${isEncoded ? 'i' : ''}${isShort ? 'u' : ''}`);
}

function ruleFor(variant: string, isShort: boolean): Rule {
  const isEncoded = ENCODED.test(variant);
  const sought = isEncoded ? toLowerCaseAscii(variant) : variant;
  return { variant, sought, isEncoded, isShort };
}

/** Merges ranges that overlap. */
function mergeOverlapping(ranges: TextRange[]): TextRange[] {
  const result: TextRange[] = [];
  for (const [start, end] of ranges.sort(([a], [b]) => a - b)) {
    const last = result.at(-1);
    if (last && start < last[1]) last[1] = Math.max(last[1], end);
    else result.push([start, end]);
  }
  return result;
}

/** Removes a project's secrets from the output of its programs. */
export class Redaction {
  readonly secrets: readonly string[];
  /** The length of the longest form of a secret. For example, a secret gets longer when it is encoded for a URL. */
  readonly longestFormLength: number;
  private readonly rules = new Map<string, Rule[]>();
  private readonly startLengths: readonly number[];

  constructor(secrets: readonly string[]) {
    this.secrets = [...new Set(secrets.filter((secret) => secret !== ''))];
    for (const secret of this.secrets) {
      if (/[\r\n]/.test(secret)) {
        throw new Error(
          'Multiline secrets cannot be registered for preview redaction. Use a single-line or base64-encoded value.',
        );
      }
      if (Buffer.byteLength(secret) > MAX_SECRET_BYTES) {
        throw new Error(`Secret exceeds the ${MAX_SECRET_BYTES}-byte redaction limit.`);
      }
    }
    const variants = new Map(
      this.secrets.flatMap((secret) => {
        const isShort = [...secret].length <= MAX_SHORT_LENGTH;
        return getSecretVariants(secret).map((variant) => [variant, isShort] as const);
      }),
    );
    for (const [variant, isShort] of variants) {
      const rule = ruleFor(variant, isShort);
      const start = rule.sought.slice(0, LOOKUP_LENGTH);
      const rulesWithStart = this.rules.get(start);
      if (rulesWithStart) rulesWithStart.push(rule);
      else this.rules.set(start, [rule]);
    }
    this.startLengths = [...new Set([...this.rules.keys()].map(({ length }) => length))];
    this.longestFormLength = Math.max(0, ...[...variants.keys()].map(({ length }) => length));
  }

  private rulesIn(text: string): Rule[] {
    const matchingRules = new Set<Rule>();
    const search = (searched: string, isEncoded: boolean) => {
      for (const length of this.startLengths) {
        for (let position = 0; position + length <= searched.length; position += 1) {
          for (const rule of this.rules.get(searched.slice(position, position + length)) ?? []) {
            if (rule.isEncoded === isEncoded && searched.startsWith(rule.sought, position)) {
              matchingRules.add(rule);
            }
          }
        }
      }
    };
    search(text, false);
    if (text.includes('%')) search(toLowerCaseAscii(text), true);
    return [...matchingRules];
  }

  /**
   * Replaces the secrets in the lines, and then shortens each line to `maxLength` characters. If the limit is in the
   * middle of a secret, the whole secret is replaced, so that no part of it remains visible.
   */
  redact(lines: readonly string[], maxLength: number): string[] {
    return lines.map((line) => this.redactLine(line, this.rulesIn(line), maxLength));
  }

  private redactLine(line: string, rules: Rule[], maxLength: number): string {
    const ranges = rules.flatMap((rule) =>
      [...line.matchAll(createPattern(rule))].map(
        ({ index, 0: { length } }): TextRange => [index, index + length],
      ),
    );
    let result = '';
    let position = 0;
    for (const [start, end] of mergeOverlapping(ranges)) {
      if (start >= maxLength) break;
      result += line.slice(position, start) + MARK;
      position = end;
    }
    return (result + line.slice(position, Math.max(position, maxLength))).slice(0, maxLength);
  }
}
