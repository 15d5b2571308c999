import { parseDotenv } from '../../../base/common/dotenv';

const IS_ENVIRONMENT = /(?:^|\.)env(?:rc)?(?:\.|$)|^\.dev\.vars/i;

const parseValue = (written: string): string =>
  parseDotenv(`VALUE=${written.replace(/,\s*$/, '')}`).get('VALUE') ?? '';

function* valuesIn(name: string, text: string): Generator<string> {
  yield* parseDotenv(text).values();
  if (IS_ENVIRONMENT.test(name)) return;
  for (const line of text.split('\n')) {
    yield line;
    const [, rest] = /:(.*)/.exec(line) ?? [];
    if (rest === undefined) continue;
    yield parseValue(rest);
    yield* parseDotenv(rest).values();
  }
}

/**
 * Returns the values in a secret file. Returns each line of a multi-line value separately, because programs may print
 * it with other line breaks.
 */
export const parseSecretValues = (fileName: string, text: string): string[] =>
  [...valuesIn(fileName, text)].flatMap((value) =>
    value.split(/\r\n|\n|\r/).map((line) => line.trim()),
  );
