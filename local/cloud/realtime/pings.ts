export const PING_SECONDS = 8;
const PONG_WITHIN = 8_000;

/** Sends pings to which the client's library responds automatically. Calls `onSilence` if there is no response. */
export function createPingTimer(sendPing: () => void, onSilence: () => void) {
  let pings: NodeJS.Timeout | undefined;
  let missingPong: NodeJS.Timeout | undefined;

  function stopWaitingForPong(): void {
    clearTimeout(missingPong);
    missingPong = undefined;
  }

  return {
    start(): void {
      pings = setInterval(() => {
        sendPing();
        missingPong ??= setTimeout(onSilence, PONG_WITHIN);
      }, PING_SECONDS * 1000);
    },
    notePong: stopWaitingForPong,
    stop(): void {
      clearInterval(pings);
      stopWaitingForPong();
    },
  };
}
