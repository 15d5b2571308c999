/*
 * Dispatches a series of key presses shortly after Enter in a text field, and checks whether the
 * last one was canceled.
 */
import { fireEvent } from '@testing-library/react';
import { expect, it } from 'vitest';
import { preventSecondPressOnOtherElements } from './ignore-second-press';

it.each([
  ['blocks a quick second Enter in a text field', ['textarea Enter'], false],
  ['blocks a quick second Space on a button', ['button  '], false],
  ['lets the user type a space in a text field', ['textarea  '], true],
  ['lets Enter through after the user has typed', ['input a', 'textarea Enter'], true],
])('after the user has pressed Enter in a text field, the page %s', (_, presses, expected) => {
  document.body.innerHTML = '<input><textarea></textarea><button></button>';
  const pressed = document.querySelector('input') as Element;
  const onPress = ({ timeStamp }: Event) =>
    preventSecondPressOnOtherElements(pressed, { timeStamp, detail: 0 });
  // Without `once`, typing "a" in the input would arm the guard again, and the Enter that follows
  // would be blocked.
  pressed.addEventListener('keydown', onPress, { once: true });
  fireEvent.keyDown(pressed, { key: 'Enter' });
  const results = presses.map((press) => {
    const [name = ''] = press.split(' ');
    const target = document.querySelector(name) as Element;
    // The key is all that follows the first space: "button" with two spaces gives the key " ". The
    // result is false if a listener canceled the event.
    return fireEvent.keyDown(target, { key: press.slice(name.length + 1) });
  });
  expect(results.at(-1)).toBe(expected);
});
