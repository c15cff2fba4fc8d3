import { API, listOf, read } from '../../net';
import { isAtWork, type AgentRun } from './agent-run';

const LOOK_AGAIN_MS = 3000;
const MOST_LOOKS = 100;

/**
 * A run whose connection was lost goes on at the service: gives its record, again and again until the run has ended.
 * Gives nothing when the service knows of none.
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
