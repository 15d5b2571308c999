/** A published app has no more values. */
export const MOST_SECRETS = 48;
/** Nothing longer is looked for in what programs print. */
export const MOST_SECRET_BYTES = 8192;
/** Up to this length, a secret is part of many words that have nothing to do with it. */
const SHORT = 3;
const MARK = '[REDACTED]';
const ENCODED = /%[\da-f]{2}/i;

/** From a character of a text to the one behind its last. */
type Stretch = [start: number, end: number];

interface Rule {
  /** Tells quickly whether a text can hold the variant at all. */
  mayBeIn(text: string, lowered: string): boolean;
  form: RegExp;
}

/** The secret as it may stand in a text, an address, a form or JSON. */
function variantsOf(secret: string): string[] {
  const inJson = JSON.stringify(secret).slice(1, -1);
  let encoded: string;
  try {
    encoded = encodeURIComponent(secret);
  } catch {
    // Half a character has no such form.
    return [secret, inJson];
  }
  const lowered = encoded.replace(/%[\dA-F]{2}/g, (code) => code.toLowerCase());
  const inForm = (text: string) => text.replaceAll('%20', '+');
  // Files of environment values write it so.
  const escaped = secret.replaceAll('$', '\\$');
  return [secret, escaped, inJson, encoded, lowered, inForm(encoded), inForm(lowered)];
}

/** After no letter or digit, but also after the codes of a terminal and of a quoted text. */
const ALONE_AFTER = String.raw`(?:(?<![\p{L}\p{N}_]|\u001b\[[\d;]*)|(?<=\u001b\[[\d;]*m|\\[nrt]))`;
const ALONE_BEFORE = String.raw`(?![\p{L}\p{N}_])`;

function ruleFor(variant: string, isShort: boolean): Rule {
  const literal = variant.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');
  const [form, unicode] = isShort
    ? [`${ALONE_AFTER}${literal}${ALONE_BEFORE}`, 'u']
    : [literal, ''];
  // Whoever encodes a text may write its escapes either way.
  if (ENCODED.test(variant)) {
    const lowered = variant.toLowerCase();
    return {
      mayBeIn: (_, text) => text.includes(lowered),
      form: new RegExp(form, `gi${unicode}`),
    };
  }
  return { mayBeIn: (text) => text.includes(variant), form: new RegExp(form, `g${unicode}`) };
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

  /** Fails for a secret that can't be found in a line. */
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
    const rules = new Map(
      this.secrets.flatMap((secret) => {
        const isShort = [...secret].length <= SHORT;
        return variantsOf(secret).map((variant) => [variant, ruleFor(variant, isShort)] as const);
      }),
    );
    this.rules = [...rules.values()];
    this.longest = Math.max(0, ...[...rules.keys()].map(({ length }) => length));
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
