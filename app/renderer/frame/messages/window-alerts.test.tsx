import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { showAlert } from '../../services/show-alert';
import { WindowAlerts } from './window-alerts';

afterEach(cleanup);

const heading = () => screen.queryByRole('heading')?.textContent;

it('shows one message after the other, and none to whoever signs in next', () => {
  const { unmount } = render(<WindowAlerts />);
  act(() => {
    showAlert('Could not rename.\nThe title is too long.');
    showAlert('Could not remove.');
    showAlert('Could not remove.');
  });
  expect(heading()).toBe('Could not rename.');
  expect(screen.getByText('The title is too long.')).toBeTruthy();
  fireEvent.click(screen.getByRole('button', { name: 'OK' }));
  expect(heading()).toBe('Could not remove.');
  unmount();
  render(<WindowAlerts />);
  expect(heading()).toBeUndefined();
});
