import { expect, it } from 'vitest';
import { createObjectThatStringifiesTo, stringifyWithCache, withCachedJson } from './json-cache';

it('stringifyWithCache converts an object to JSON only once, even if other objects contain it', () => {
  let read = 0;
  const answer = {
    get content() {
      read += 1;
      return '“$&” \\ "}';
    },
  };
  const around = {
    first: withCachedJson(answer),
    list: [1, null, answer],
    last: createObjectThatStringifiesTo('{"a":[]}'),
  };
  const text = stringifyWithCache(answer);
  expect(stringifyWithCache(around)).toBe(
    `{"first":${text},"list":[1,null,${text}],"last":{"a":[]}}`,
  );
  expect(read).toBe(1);
  expect(text).toBe(JSON.stringify(answer));
});
