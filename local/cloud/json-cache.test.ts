import { expect, it } from 'vitest';
import { cacheJsonText, stringifyWithCache, wrapJsonText } from './json-cache';

it('stringifyWithCache converts an object to JSON only once, even if other objects contain it', () => {
  let read = 0;
  const answer = {
    get content() {
      read += 1;
      return '“$&” \\ "}';
    },
  };
  const around = {
    first: cacheJsonText(answer),
    list: [1, null, answer],
    last: wrapJsonText('{"a":[]}'),
  };
  const text = stringifyWithCache(answer);
  expect(stringifyWithCache(around)).toBe(
    `{"first":${text},"list":[1,null,${text}],"last":{"a":[]}}`,
  );
  expect(read).toBe(1);
  expect(text).toBe(JSON.stringify(answer));
});
