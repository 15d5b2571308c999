/**
 * Gives TypeScript benchmarks a type for the constant in `bench-answer.mjs`.
 */
export const ANSWER: string;
