import { expect, it } from 'vitest';
import { cacheAsJson, createObjectThatStringifiesTo, stringifyUsingCachedJson } from './json-cache';

it('stringifyUsingCachedJson converts an object to JSON only once, even if other objects contain it', () => {
  let read = 0;
  const answer = {
    get content() {
      read += 1;
      return '“$&” \\ "}';
    },
  };
  const around = {
    first: cacheAsJson(answer),
    list: [1, null, answer],
    last: createObjectThatStringifiesTo('{"a":[]}'),
  };
  const text = stringifyUsingCachedJson(answer);
  expect(stringifyUsingCachedJson(around)).toBe(
    `{"first":${text},"list":[1,null,${text}],"last":{"a":[]}}`,
  );
  expect(read).toBe(1);
  expect(text).toBe(JSON.stringify(answer));
});
