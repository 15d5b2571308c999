/*
 * Shows the kit's spinners, progress bars, skeletons and the app loader, each in its variants.
 * Nearly all of it is fixed markup mapped from lists of variant names; the one value computed at
 * run time is the start time of the counting indicator.
 */
import { useState } from 'react';
import { AppLoader, DotMatrixSpinner, PanelSkeleton, ProgressBar, WorkingIndicator } from '..';
import { ComponentSample, State } from './specimen';

/**
 * `as const` keeps the names as literal types, so they can be passed as `variant` without a cast;
 * each also serves as key and label.
 */
const skeletons = ['list', 'detail', 'text', 'transcript', 'board'] as const;

export function LoadingIndicatorSamples() {
  // The initializer function runs when the component mounts, so later renders keep the same start.
  // Computing it in the render body would move the start along with the clock. Date.now() counts
  // milliseconds, which puts the start 58 seconds back: two seconds later the elapsed time reaches
  // a full minute.
  const [startedAt] = useState(() => Date.now() - 58_000);
  return (
    <>
      <ComponentSample name="DotMatrixSpinner">
        {(['drive', 'dots', 'orbit'] as const).map((variant) => (
          <State key={variant} label={variant}>
            <DotMatrixSpinner variant={variant} />
            <DotMatrixSpinner variant={variant} size={28} color="var(--accent)" />
          </State>
        ))}
      </ComponentSample>
      <ComponentSample name="WorkingIndicator">
        <State label="without a start">
          <WorkingIndicator />
        </State>
        <State label="counting">
          <WorkingIndicator label="Reconnecting…" variant="orbit" startedAt={startedAt} />
        </State>
      </ComponentSample>
      <ComponentSample name="ProgressBar">
        <State label="64 %">
          <div className="stretched">
            <ProgressBar aria-label="Workspace setup progress" value={64} />
          </div>
        </State>
        <State label="without a measure">
          <div className="stretched">
            <ProgressBar aria-label="Creating the project" />
          </div>
        </State>
      </ComponentSample>
      <ComponentSample name="PanelSkeleton" note="Shows its shapes after 150 ms.">
        <div className="skeletons">
          {skeletons.map((variant) => (
            <State key={variant} label={variant}>
              <PanelSkeleton
                label={`Loading ${variant}`}
                variant={variant}
                count={variant === 'board' ? 3 : 4}
              />
            </State>
          ))}
        </div>
      </ComponentSample>
      <ComponentSample name="AppLoader" stacked>
        <div className="loader-frame">
          <AppLoader />
        </div>
      </ComponentSample>
    </>
  );
}
