import { Emitter } from '../emitter';
import type { ShellPower } from '../system';
import { connectToMessageBus } from './dbus';
import { waitUntilFirstWindowLoaded } from './startup-progress';

/**
 * Creates an emitter that reports when the computer wakes up from sleep. It uses the Linux service logind;
 * on systems without it, no event is ever emitted.
 */
export function createPowerMonitor(): ShellPower {
  const power = new Emitter<{ resume: [] }>();
  waitUntilFirstWindowLoaded()
    .then(() => connectToMessageBus('system'))
    .then((bus) =>
      bus.onSignal(
        {
          sender: 'org.freedesktop.login1',
          path: '/org/freedesktop/login1',
          interface: 'org.freedesktop.login1.Manager',
          member: 'PrepareForSleep',
        },
        ([isFallingAsleep]) => {
          if (isFallingAsleep === false) power.emit('resume');
        },
      ),
    )
    .catch(() => {});
  return power;
}
