import type { CSSProperties, InputHTMLAttributes, Ref } from 'react';
import { classNames } from './class-names';

export type SliderProps = Omit<InputHTMLAttributes<HTMLInputElement>, 'type' | 'value'> & {
  value: number;
  /** The number of steps from the least to the most. */
  max: number;
  onValueChange: (value: number) => void;
  ref?: Ref<HTMLInputElement>;
};

/** One of a few steps, each with a mark on the track. */
export function Slider({ value, max, onValueChange, className, ...attributes }: SliderProps) {
  const steps = Array.from({ length: max + 1 }, (_, step) => step);
  const place = (step: number, alone: number) => (max > 0 ? step / max : alone);
  return (
    <span
      className={classNames('slider', className)}
      style={{ '--progress': place(value, 1) } as CSSProperties}
    >
      <span className="slider__track" aria-hidden="true">
        {steps.map((step) => (
          <span
            key={step}
            className="slider__step"
            data-reached={step <= value || undefined}
            style={{ left: `${place(step, 0.5) * 100}%` }}
          />
        ))}
      </span>
      <input
        data-slot="slider"
        min={0}
        step={1}
        {...attributes}
        type="range"
        max={max}
        value={value}
        onChange={(event) => onValueChange(event.target.valueAsNumber)}
      />
    </span>
  );
}
