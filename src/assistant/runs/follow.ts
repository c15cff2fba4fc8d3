import { API, listOf, read } from '../../net';
import { isAtWork, type AgentRun } from './agent-run';

const LOOK_AGAIN_MS = 3000;
const MOST_LOOKS = 100;

/**
 * Follows a run whose connection was lost, and which goes on at the service: yields its state every few seconds until the run
 * has ended. Yields nothing when the service has no such run.
 */
export async function* followRun(recordId: string, isIt: (run: AgentRun) => boolean, signal: AbortSignal): AsyncGenerator<AgentRun> {
  for (let looks = 0; looks < MOST_LOOKS; looks++) {
    const { runs } = await read<{ runs?: AgentRun[] }>(API.agentRunsOf(recordId), { retries: 2, signal });
    const found = listOf(runs).find(isIt);
    if (!found) return;
    yield found;
    if (!isAtWork(found)) return;
    await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
    signal.throwIfAborted();
  }
  throw new Error('still at work');
}
