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

/** Others, such as a Greek one, change with what stands beside them. */
const withSmallLetters = (text: string) =>
  text.replace(/[A-Z]+/g, (letters) => letters.toLowerCase());

interface Rule {
  variant: string;
  /** The same, in small letters where those don't matter. */
  sought: string;
  /** Whoever encodes a text may write its escapes either way. */
  isEncoded: boolean;
  isShort: boolean;
}

/** By so many first characters the rules for a text are found: there can be thousands. */
const START = 8;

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

function formOf({ variant, isEncoded, isShort }: Rule): RegExp {
  const literal = variant.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');
  const form = isShort ? `${ALONE_AFTER}${literal}${ALONE_BEFORE}` : literal;
  return new RegExp(form, `g${isEncoded ? 'i' : ''}${isShort ? 'u' : ''}`);
}

function ruleFor(variant: string, isShort: boolean): Rule {
  const isEncoded = ENCODED.test(variant);
  const sought = isEncoded ? withSmallLetters(variant) : variant;
  return { variant, sought, isEncoded, isShort };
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
  private readonly rules = new Map<string, Rule[]>();
  private readonly startLengths: readonly number[];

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
    const variants = new Map(
      this.secrets.flatMap((secret) => {
        const isShort = [...secret].length <= SHORT;
        return variantsOf(secret).map((variant) => [variant, isShort] as const);
      }),
    );
    for (const [variant, isShort] of variants) {
      const rule = ruleFor(variant, isShort);
      const start = rule.sought.slice(0, START);
      const others = this.rules.get(start);
      if (others) others.push(rule);
      else this.rules.set(start, [rule]);
    }
    this.startLengths = [...new Set([...this.rules.keys()].map(({ length }) => length))];
    this.longest = Math.max(0, ...[...variants.keys()].map(({ length }) => length));
  }

  /** Those whose variants are in the text. */
  private rulesIn(text: string): Rule[] {
    const found = new Set<Rule>();
    const look = (searched: string, isEncoded: boolean) => {
      for (const length of this.startLengths) {
        for (let place = 0; place + length <= searched.length; place += 1) {
          for (const rule of this.rules.get(searched.slice(place, place + length)) ?? []) {
            if (rule.isEncoded === isEncoded && searched.startsWith(rule.sought, place)) {
              found.add(rule);
            }
          }
        }
      }
    };
    look(text, false);
    if (text.includes('%')) look(withSmallLetters(text), true);
    return [...found];
  }

  /**
   * The lines without secrets, each as far as its first characters go. A secret that begins among them
   * is replaced whole: whatever is cut off can't leave a part of one.
   */
  redact(lines: readonly string[], most: number): string[] {
    return lines.map((line) => this.redactLine(line, this.rulesIn(line), most));
  }

  private redactLine(line: string, rules: Rule[], most: number): string {
    const found = rules.flatMap((rule) =>
      [...line.matchAll(formOf(rule))].map(
        ({ index, 0: { length } }): Stretch => [index, index + length],
      ),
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
