import { ThemeRoot } from '../kit';

export function Root() {
  return (
    <ThemeRoot>
      <h1>Vostrel</h1>
    </ThemeRoot>
  );
}
