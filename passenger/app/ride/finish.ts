/*
 * Fills the finish screen with the sum and lets the passenger rate the ride, comment on it and
 * leave. Stars and tags collect the rating in the page itself: the score in a variable, the tags
 * as a class on their buttons, the comment in its field. Sending locks these controls, and the
 * outcome either redraws the screen as saved or unlocks them with the input intact. The disabled
 * send button doubles as the mark of a request under way. After each wait the scope is compared
 * again, so an answer for a ride or session that has been left changes nothing.
 */
import {$$} from '../../../shared/lib/page.ts';
import {page} from '../../../shared/page-scope.ts';
import type {Id, RideRating, RideRecord} from '../../../shared/records.ts';
import {element, toast} from '../../page/library.ts';
import {motion} from '../../page/neighbours.ts';
import {isLive} from '../../page/ride-record.ts';
import {rideFrom} from '../answers.ts';
import {ask, CHANGE_LIMIT} from '../ask.ts';
import {passengerCurrency, passengerMoney, passengerText} from '../formats.ts';
import {go} from '../screen-table.ts';
import {COPY_FINISH_SUMMARY} from '../state.ts';
import {
  bindWallet,
  finishRide,
  forgetWallet,
  ratingCurrent,
  ratingScope,
  renderFinishPayment,
} from './finish-payment.ts';
import {currentRide, keepRating, leaveRating, submittedRatings} from './known-rides.ts';

/* The end of a ride: what it cost, how it is paid, and how it was. */

const LONGEST_COMMENT = 500; // characters

/**
 * Zero means that no star has been chosen, and such a rating is not sent.
 */
let rateScore = 0;
/** The ride for which the rating stands ready. */
let currentRatingRideId: Id | null = null;

export const preparedRatingRide = (): Id | null => currentRatingRideId;

const comment = () => element<HTMLTextAreaElement>('rate-comment');
const sendButton = () => element<HTMLButtonElement>('btn-send-rating');
const stars = () => $$<HTMLButtonElement>('#rate-stars > button');
const tags = () => $$<HTMLButtonElement>('#rate-tags > button');

// The sum

export function renderRatingSummary(ride: RideRecord): void {
  const {ride_number, driver, meter_control: meter, price} = ride;
  // The meter's amount counts after its phase is completed and when it is a whole number of minor
  // units: 1250 becomes 12.5. Otherwise the final price is used.
  const minor = meter?.phase === 'completed' && Number.isSafeInteger(meter.amount_due_minor);
  const amount = minor ? Number(meter.amount_due_minor) / 100 : price?.final;
  const facts = [ride_number && `Курс №${ride_number}`, driver?.name].filter(Boolean);
  element('rate-summary').textContent = COPY_FINISH_SUMMARY ? '' : facts.join(' · ');
  // Compared with null and undefined, not by truth, so that a sum of 0 is shown as a sum.
  element('rate-total').textContent =
    amount === null || amount === undefined ? 'Очаква сума' : passengerMoney(amount, passengerCurrency(ride));
  refreshReviewCopy();
  renderFinishPayment();
}

// The rating

/** Prepares the finish screen for a ride, with the rating that it already has. */
export function resetRating(rideId: Id | null, saved: RideRating | null = null): void {
  // The comment section folds up for another ride but stays as the passenger left it when the same
  // ride is prepared again.
  if (rideId !== currentRatingRideId) element<HTMLDetailsElement>('rate-comment-details').open = false;
  currentRatingRideId = rideId;
  if (saved && rideId) keepRating(rideId);

  rateScore = saved?.score ?? 0;
  comment().value = saved?.comment ?? '';
  for (const tag of tags()) mark(tag, saved?.tags?.includes(tag.value) === true);
  paintRatingStars();
  sendButton().disabled = false;
  // A saved rating can be read and not changed, while the send button stays enabled because it now
  // serves as the way out.
  lockRating(saved !== null);

  const label = sendButton().querySelector('span');
  if (label) label.textContent = saved ? 'Готово' : 'Изпрати оценката';
  element('btn-skip-rating').hidden = saved !== null;
  element('rate-comment-title').textContent = saved?.comment ? 'Твоят коментар' : 'Добави коментар';
  const details = element('rate-comment-details');
  details.hidden = saved !== null && !saved.comment;
  details.toggleAttribute('data-saved', saved !== null);
  element('rate-tags').hidden = saved !== null;
  if (saved) showRatingFeedback('Оценката е запазена.', 'saved');
  else showRatingFeedback('');
  refreshReviewCopy();
  // Also drops an open wallet request and renders the payment part again.
  forgetWallet();
}

/** Leaves nothing of the last rating for the next ride; the texts change with that ride's own preparation. */
export function forgetRating(): void {
  currentRatingRideId = null;
  rateScore = 0;
  comment().value = '';
  for (const tag of tags()) mark(tag, false);
  paintRatingStars();
  forgetWallet();
}

/**
 * The comment is made read-only and not inert, so its text can still be selected and copied.
 */
function lockRating(locked: boolean): void {
  comment().readOnly = locked;
  element('rate-stars').inert = locked;
  element('rate-tags').inert = locked;
}

function mark(tag: HTMLButtonElement, on: boolean): void {
  tag.classList.toggle('on', on);
  tag.ariaPressed = String(on);
}

function paintRatingStars(): void {
  for (const star of stars()) {
    const value = Number(star.value);
    // With a score of 4, stars 1 to 4 are lit, but star 4 alone is announced as pressed.
    star.classList.toggle('on', value <= rateScore);
    star.ariaPressed = String(value === rateScore);
  }
}

function refreshReviewCopy(): void {
  element('rate-copy-comment').hidden = comment().value.trim() === '';
}

function showRatingFeedback(message: string, state: '' | 'choose' | 'sending' | 'saved' | 'retry' = ''): void {
  const line = element('rate-feedback');
  line.textContent = message;
  line.dataset['state'] = state;
}

function chooseScore(star: HTMLButtonElement): void {
  // The disabled button covers the time in which a rating is being sent.
  if (element('rate-stars').inert || sendButton().disabled) return;
  rateScore = Number(star.value);
  paintRatingStars();
  motion()?.stars?.(stars(), rateScore);
  // Removes just the request to choose stars; a message about a failed sending stays.
  if (element('rate-feedback').dataset['state'] === 'choose') showRatingFeedback('');
}

/** A tag puts its sentence into the comment, once, in whichever language it already stands there. */
function addPhrase(tag: HTMLButtonElement): void {
  const phrase = tag.dataset['comment'];
  const field = comment();
  if (!phrase || field.readOnly || element('rate-tags').inert || sendButton().disabled) return;
  // The table is keyed by the Bulgarian phrase; without an entry the check for the English
  // sentence is skipped.
  const english = page.OstrelPassengerEnglish?.[phrase];
  if (field.value.includes(phrase) || (english && field.value.includes(english))) return;

  const longer = [field.value.trim(), passengerText(phrase)].filter(Boolean).join(' ');
  // The sentence is refused whole, leaving both the field and the tag unchanged: 490 characters, a
  // space and a sentence of 10 would make 501.
  if (longer.length > LONGEST_COMMENT) {
    toast('Коментарът е до 500 знака.');
    return;
  }
  field.value = longer;
  refreshReviewCopy();
  mark(tag, true);
}

async function copyComment(): Promise<void> {
  const text = comment().value.trim();
  const scope = ratingScope(finishRide());
  if (!text || finishRide()?.status !== 'completed' || !ratingCurrent(scope)) return;
  try {
    await navigator.clipboard.writeText(text);
    if (ratingCurrent(scope)) toast('Коментарът е копиран.', 'success');
  } catch {
    // When the clipboard refuses, the text is selected so that the passenger can copy it by hand,
    // provided the same ride is still shown.
    if (!ratingCurrent(scope)) return;
    comment().focus();
    comment().select();
    toast('Избери „Копирай“ за маркирания текст.');
  }
}

async function sendRating(): Promise<void> {
  const ride = finishRide();
  const scope = ratingScope(ride);
  if (ride?.status !== 'completed' || !ratingCurrent(scope) || sendButton().disabled) return;
  // For a rating already stored, this button means done and leaves the screen.
  if (submittedRatings.has(ride.id)) {
    finishRating();
    return;
  }
  if (rateScore === 0) {
    showRatingFeedback('Избери колко звезди да дадеш.', 'choose');
    return;
  }

  // Taken before the request, so what is later shown as saved is exactly what was sent.
  const rating: RideRating = {
    score: rateScore,
    tags: tags()
      .filter(tag => tag.classList.contains('on'))
      .map(tag => tag.value),
    comment: comment().value.slice(0, LONGEST_COMMENT),
  };
  // Disabled before anything is awaited, so a second click finds the request under way and
  // returns.
  sendButton().disabled = true;
  lockRating(true);
  showRatingFeedback('Изпращаме оценката…', 'sending');

  const path = `/api/rides/${encodeURIComponent(ride.id)}`;
  const saved = await ask('POST', `${path}/rate`, {
    body: rating,
    limit: CHANGE_LIMIT,
    read: answer => answer || null,
  }).then(
    () => rating,
    // the answer may have been lost and not the rating
    () => storedRating(path),
  );
  // Nothing is unlocked here either: the controls now belong to whatever ride or session came
  // after.
  if (!ratingCurrent(scope)) return;
  if (saved) {
    // Looked up again because the record may have been replaced by a newer one while the request
    // was out; the rating must be on the one now held.
    const rated = finishRide();
    if (rated) rated.passenger_rating = saved;
    resetRating(ride.id, saved);
    return;
  }
  // Score, tags and comment were not cleared, so another press sends them again.
  sendButton().disabled = false;
  lockRating(false);
  showRatingFeedback('Оценката ти е тук. Опитай отново.', 'retry');
}

async function storedRating(path: string): Promise<RideRating | null> {
  // A failed read counts as no stored rating, which leads to the offer to try again.
  const ride = await ask('GET', path, {read: rideFrom}).catch(() => null);
  return ride?.passenger_rating ?? null;
}

/** Leaves the finish screen for a live ride or for home. */
function finishRating(): void {
  // The id has to be read before `leaveRating` clears the rated ride. Without it, a current ride
  // with the same id could not be told from another one that is under way.
  const rated = finishRide()?.id;
  const ride = currentRide;
  leaveRating();
  if (ride && isLive(ride) && ride.id !== rated) go.ride(ride);
  else go.anew();
}

/** The controls of the finish screen. */
export function bindFinish(): void {
  // Listeners are added and not replaced, so this is to run once for each page; a second run would
  // handle every click twice.
  for (const star of stars()) star.addEventListener('click', () => chooseScore(star));
  for (const tag of tags()) tag.addEventListener('click', () => addPhrase(tag));
  comment().addEventListener('input', refreshReviewCopy);
  element('rate-copy-comment').addEventListener('click', copyComment);
  sendButton().addEventListener('click', sendRating);
  element('btn-skip-rating').addEventListener('click', finishRating);
  bindWallet();
}
