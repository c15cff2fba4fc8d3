import { whenUserLeaves } from '../../net';

let stay = new AbortController();

/** Ends when the user signs out: nothing that they started reaches the next one. */
export const userStays = () => stay.signal;

whenUserLeaves(() => {
  stay.abort();
  stay = new AbortController();
});
