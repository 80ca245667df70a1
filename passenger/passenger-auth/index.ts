/*
 * Gathers the entry points of the sign-in modules in one object and publishes it as
 * `PassengerIdentity`. The global type is derived from that object, so the two can't drift apart.
 */
import {page, publish} from '../../shared/page-scope.ts';
import {safeLegal, saveGuestContact} from './contact-legal.ts';
import {create} from './flow.ts';
import {clearGoogleLink, clearGoogleLogin} from './google.ts';
import {createGoogleLink, mountLink} from './google-link.ts';
import {normalizePhone} from './input.ts';
import {mount} from './screen.ts';

const PassengerIdentity = {
  create,
  mount,
  createGoogleLink,
  mountLink,
  saveGuestContact,
  clearGoogleLink,
  clearGoogleLogin,
  createHaptics: page.createHaptics,
  normalizePhone,
  safeLegal,
};

publish({PassengerIdentity});

declare global {
  interface PageNames {
    PassengerIdentity: typeof PassengerIdentity;
  }
}
