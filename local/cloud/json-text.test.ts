import { expect, it } from 'vitest';
import { lasting, writeJson, writtenJson } from './json-text';

it('a cached value is converted to JSON only once, wherever it appears', () => {
  let read = 0;
  const answer = {
    get content() {
      read += 1;
      return '“$&” \\ "}';
    },
  };
  const around = { first: lasting(answer), list: [1, null, answer], last: writtenJson('{"a":[]}') };
  const text = writeJson(answer);
  expect(writeJson(around)).toBe(`{"first":${text},"list":[1,null,${text}],"last":{"a":[]}}`);
  expect(read).toBe(1);
  expect(text).toBe(JSON.stringify(answer));
});
