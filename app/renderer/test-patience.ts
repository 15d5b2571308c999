/*
 * Gives Testing Library's asynchronous helpers, such as `waitFor`, the tests' step timeout.
 */
import { configure } from '@testing-library/react';
import { STEP_TIMEOUT_MS } from '../../tests/step-timeout';

configure({ asyncUtilTimeout: STEP_TIMEOUT_MS });
