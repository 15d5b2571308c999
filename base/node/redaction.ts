/** Whoever takes secrets that programs may print takes no more, and no longer ones. */
export const MOST_SECRETS = 48;
export const MOST_SECRET_BYTES = 8192;
const MOST_VARIANTS = 256;
const MARK = '[REDACTED]';
const ENCODED = /%[\da-f]{2}/i;

/** From a character of a text to the one behind its last. */
type Stretch = [start: number, end: number];

interface Rule {
  /** Tells quickly whether a text can hold the variant at all. */
  mayBeIn(text: string, lowered: string): boolean;
  form: RegExp;
}

/** The secret as it may stand in a text, an address or a form. */
function variantsOf(secret: string): string[] {
  let encoded: string;
  try {
    encoded = encodeURIComponent(secret);
  } catch {
    // Half a character has no such form.
    return [secret];
  }
  const lowered = encoded.replace(/%[\dA-F]{2}/g, (code) => code.toLowerCase());
  const inForm = (text: string) => text.replaceAll('%20', '+');
  return [secret, encoded, lowered, inForm(encoded), inForm(lowered)];
}

function ruleFor(variant: string): Rule {
  const literal = variant.replace(/[\\^$.*+?()[\]{}|/-]/g, '\\$&');
  // Whoever encodes a text may write its escapes either way.
  if (ENCODED.test(variant)) {
    const lowered = variant.toLowerCase();
    return {
      mayBeIn: (_, text) => text.includes(lowered),
      form: new RegExp(literal, 'gi'),
    };
  }
  return { mayBeIn: (text) => text.includes(variant), form: new RegExp(literal, 'g') };
}

/** Those that overlap are one. */
function joined(stretches: Stretch[]): Stretch[] {
  const result: Stretch[] = [];
  for (const [start, end] of stretches.sort(([one], [other]) => one - other)) {
    const last = result.at(-1);
    if (last && start < last[1]) last[1] = Math.max(last[1], end);
    else result.push([start, end]);
  }
  return result;
}

/** Takes the secrets of a project out of what its programs print. */
export class Redaction {
  readonly secrets: readonly string[];
  /** Of the longest form in which a secret may stand. */
  readonly longest: number;
  private readonly rules: Rule[];

  /** Fails where there are too many secrets, or one that can't be found in a line. */
  constructor(secrets: readonly string[]) {
    this.secrets = [...new Set(secrets.filter((secret) => secret !== ''))];
    for (const secret of this.secrets) {
      if (/[\r\n]/.test(secret)) {
        throw new Error(
          'Multiline secrets cannot be registered for preview redaction. Use a single-line or base64-encoded value.',
        );
      }
      if (Buffer.byteLength(secret) > MOST_SECRET_BYTES) {
        throw new Error(`Secret exceeds the ${MOST_SECRET_BYTES}-byte redaction limit.`);
      }
    }
    if (this.secrets.length > MOST_SECRETS) {
      throw new Error(`Preview cannot retain more than ${MOST_SECRETS} secrets for redaction.`);
    }
    const variants = [...new Set(this.secrets.flatMap(variantsOf))];
    if (variants.length > MOST_VARIANTS) {
      throw new Error(
        `Preview secret variants exceed the ${MOST_VARIANTS}-variant redaction limit.`,
      );
    }
    this.rules = variants.map(ruleFor);
    this.longest = Math.max(0, ...variants.map(({ length }) => length));
  }

  /**
   * The lines without secrets, each as far as its first characters go. A secret that begins among them
   * is replaced whole: whatever is cut off can't leave a part of one.
   */
  redact(lines: readonly string[], most: number): string[] {
    const text = lines.join('\n');
    const lowered = text.includes('%') ? text.toLowerCase() : '';
    const rules = this.rules.filter((rule) => rule.mayBeIn(text, lowered));
    if (rules.length === 0) return lines.map((line) => line.slice(0, most));
    return lines.map((line) => this.redactLine(line, rules, most));
  }

  private redactLine(line: string, rules: Rule[], most: number): string {
    const found = rules.flatMap(({ form }) =>
      [...line.matchAll(form)].map(({ index, 0: { length } }): Stretch => [index, index + length]),
    );
    let result = '';
    let place = 0;
    for (const [start, end] of joined(found)) {
      if (start >= most) break;
      result += line.slice(place, start) + MARK;
      place = end;
    }
    return (result + line.slice(place, Math.max(place, most))).slice(0, most);
  }
}
