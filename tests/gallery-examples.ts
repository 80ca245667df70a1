/**
 * What the gallery puts into the page's empty places, so that every screen can be judged standing still. The markup is
 * that which the scripts write there.
 */
const icon = (name: string) => `<svg class="icon" aria-hidden="true"><use href="/shared/icons.svg#${name}"/></svg>`;
const chevron = icon('chevron-right');

const recent = (open: boolean) => `
  <details${open ? ' open' : ''}>
    <summary>${icon('recent-address')}<span>Последни адреси</span>${icon('chevron-down')}</summary>
    <button class="row" type="button">${icon('map-pin')}<span><b>Мол Пловдив</b><small>ул. „Перущица“ 8</small></span>${chevron}</button>
    <button class="row" type="button">${icon('map-pin')}<span><b>УМБАЛ „Свети Георги“</b><small>бул. „Пещерско шосе“ 66</small></span>${chevron}</button>
  </details>`;

const ticket = `
  <button class="trip-ticket" type="button" aria-haspopup="dialog">
    <span class="ticket-day">28</span>
    <span class="ticket-what"><small>Планирана поръчка</small><time>28 авг., 09:40</time><b>Международен панаир Пловдив</b></span>${chevron}
  </button>`;

const results = `
  <button class="row" type="button">${icon('map-pin')}<span><b>Мол Пловдив</b><small>Слизане · вход откъм ул. „Перущица“</small>
    <span class="metrics"><span>${icon('car')}2,6 км с кола</span><span>${icon('walk')}≈ 40 м пеша до входа</span></span></span>${chevron}</button>
  <button class="row" type="button">${icon('map-pin')}<span><b>Марково тепе Мол</b><small>бул. „Руски“ 54</small>
    <span class="hint">Избери място за слизане на картата</span></span>${chevron}</button>
  <button class="row" type="button">${icon('map-pin')}<span><b>Пловдив Плаза Мол</b><small>ул. „Д-р Георги Странски“ 3, кв. „Христо Смирненски“</small>
    <span class="hint">Център на обекта</span><span class="metrics"><span>${icon('car')}4,1 км с кола</span></span></span>${chevron}</button>
  <button class="row" type="button">${icon('map-pin')}<span><b>ул. „Молдова“</b><span class="hint">Посочи номера или входа на картата</span></span>${chevron}</button>
  <a class="credit" href="/">© OpenStreetMap</a>`;

const nothingFound = `
  <div class="empty"><p>Няма съвпадение в местния указател.</p>
    <button class="btn btn-quiet" type="button">${icon('search')}<span>Потърси и при доставчика</span></button>
    <small>При този избор изпращаме въведения адрес за външно търсене.</small></div>`;

const trip = (day: string, time: string, from: string, to: string, sum: string, open = false) => `
  <h2>${day}</h2>
  <details class="past-trip"${open ? ' open' : ''}>
    <summary><span class="past-trip-head"><time>${time}</time><span>Приключен</span><strong>${sum}</strong></span>
      <span class="past-trip-way"><span><i class="dot-from"></i>${from}</span><span><i class="dot-to"></i>${to}</span></span>${icon('chevron-down')}</summary>
    <div class="past-trip-more"><p>Курс №48213</p></div>
    <div class="past-trip-acts"><button class="btn btn-quiet btn-small" type="button" data-act="again">${icon('refresh-cw')}<span>Поръчай пак</span></button>
      <button class="btn btn-quiet btn-small" type="button">Разписка</button><button class="btn btn-quiet btn-small" type="button">Оцени</button>
      <button class="btn btn-quiet btn-small" type="button">Сигнал</button></div>
  </details>`;

const place = (name: string, address: string, symbol: string) => `
  <div class="saved-place"><button class="row" type="button">${icon(symbol)}<span><b>${name}</b><small>${address}</small></span>${chevron}</button>
    <button class="icon-btn icon-plain" type="button" aria-label="Премахни">${icon('x')}</button></div>`;

const modal = (content: string) => `<dialog class="modal active-ride-modal">${content}</dialog>`;

interface Example {
  /** The screen to show. */
  screen: string;
  /** Markup by selector. */
  fill?: Record<string, string>;
  /** Attributes by selector; null removes one. */
  set?: Record<string, Record<string, string | null>>;
  /** Elements to show and to hide, by selector. */
  show?: string[];
  hide?: string[];
  /** The dialog to open over the screen. */
  dialog?: string;
}

const login = (step: string, panel = step): Example => ({
  screen: 's-login',
  set: {'#s-login': {'data-auth-stage': step}},
  show: [`[data-identity-step="${panel}"]`, '#identity-back'],
  hide: ['[data-identity-step="phone"]'],
});

const ride: Example = {
  screen: 's-active',
  set: {'#s-active': {'data-phase': 'assigned'}},
  fill: {
    '#active-phase-heading': 'Шофьорът идва',
    '#active-arrive-line': '<b class="active-eta-duration">≈ 4 мин</b><span class="active-eta-clock">14:32</span>',
    '#active-pickup-caption-text': 'ул. „Железарска“ 12',
    '#active-summary-plate': 'Такси 252',
    '#active-summary-registration': 'РВ 0252 ТХ',
    '#active-identity [data-driver-initial]': 'Г',
    '#active-summary-name': 'Георги Димитров',
    '#active-summary-car': 'Hyundai Ioniq',
    '#active-visible-pin-digits': '4186',
    '#active-identity .taxi-symbol':
      '<svg viewBox="0 0 168 66" width="148"><use href="/shared/icons.svg#taxi-side"/></svg>',
    '#active-details-name': '',
  },
  show: [
    '#active-pickup-caption',
    '#active-summary-registration',
    '#active-summary-car',
    '#active-driver-chat',
    '#active-visible-pin',
    '#active-edit-trip',
  ],
};

const waiting: Example = {
  ...ride,
  set: {'#s-active': {'data-phase': 'waiting'}, '#active-wait-ring': {style: '--wait-progress: 0.28'}},
  fill: {
    ...ride.fill,
    '#active-phase-heading': 'Колата е тук',
    '#active-arrive-line': '',
    '#active-wait-limit': ' · изчаква до 5 мин',
    '#active-wait-timer': 'Чака те от 1:24',
    '#active-dropoff-row-text': 'Мол Пловдив · пристигане ≈ 14:43',
  },
  show: [
    '#active-pickup-caption',
    '#active-summary-registration',
    '#active-summary-car',
    '#active-enter-vehicle',
    '#active-wait-limit',
    '#active-wait-timer',
    '#active-find-vehicle',
    '#active-boarding',
    '#active-icon-actions',
    '#active-action-pin',
    '#active-dropoff-row',
    '#active-visible-pin',
  ],
};

const home: Example = {
  screen: 's-home',
  fill: {
    '#home-cars-chip': '7 свободни коли наблизо',
    '#home-pickup-caption': 'Вземане близо до',
    '#home-pickup-label': 'ул. „Железарска“',
    '#home-saved-places': `<button class="chip" type="button">${icon('home')}<span>Дом</span></button><button class="chip" type="button">${icon('building')}<span>Работа</span></button>`,
    '#recent-list': recent(false),
  },
  set: {'#home-cars-chip': {'data-state': 'available'}},
  show: ['#home-pickup-caption', '#passenger-map-display'],
};

const quote: Example = {
  screen: 's-options',
  fill: {
    '#quote-pickup-label': 'ул. „Железарска“ 12',
    '#quote-pickup-time': '≈ 14:32',
    '#quote-dropoff-label': 'Мол Пловдив',
    '#quote-dropoff-time': '≈ 14:41',
    '#quote-destination-walk': `<span>${icon('walk')}≈ 40 м пеша до входа</span>`,
    '#pay-list': `<button class="row" type="button">${icon('wallet')}<b>В брой</b>${icon('chevron-down')}</button>`,
    '#quote-price-value': '≈ 3,40–4,10 €',
    '#opt-meta': 'С текущия трафик',
  },
  set: {'#btn-order': {disabled: null}, '#btn-quote-note': {'data-has-note': 'true'}},
  show: ['#quote-pickup-time', '#quote-dropoff-time', '#quote-destination-walk', '#quote-price'],
};

export const EXAMPLES: Record<string, Example> = {
  login: {
    screen: 's-login',
    show: ['#identity-social', '#identity-guest-open', '#identity-legal-summary'],
    set: {'#identity-google': {disabled: null}},
  },
  'login-email': login('email_login'),
  'login-guest': login('guest'),
  'login-password': {
    ...login('password'),
    fill: {'#identity-password-title': 'Здравей, Мария!', '#identity-password-phone': '+359 88 ••• 4567'},
  },
  'login-register': login('registration'),
  'login-google': {
    ...login('registration'),
    fill: {'#identity-google-email': 'aleksandrina.hadzhidimitrova@example.com'},
    show: [...(login('registration').show ?? []), '#identity-google-contact'],
    hide: [...(login('registration').hide ?? []), '#identity-manual-credentials'],
  },
  'login-code': {
    ...login('phone_verification', 'verification'),
    fill: {
      '#identity-verification-hint': 'Изпратихме код до +359 88 ••• 4567',
      '#identity-code-expiry': 'Кодът важи още 4:32.',
      '#identity-feedback': 'Кодът не съвпада. Провери го и опитай отново.',
    },
    show: [
      ...(login('', 'verification').show ?? []),
      '#identity-code-expiry',
      '#identity-feedback',
      '#identity-code-paste',
    ],
  },
  guide: {
    screen: 's-login',
    set: {'#s-login': {'data-welcome-mode': 'guide'}},
    show: ['#welcome-visual', '#welcome-intro', '#welcome-guide-signin'],
    hide: ['#welcome-auth'],
  },
  'guide-route': {
    screen: 's-login',
    set: {'#s-login': {'data-welcome-mode': 'guide'}, '#welcome-visual': {'data-guide-step': '1'}},
    show: ['#welcome-visual', '#welcome-intro', '#welcome-guide-signin', '#welcome-guide-prev'],
    hide: ['#welcome-auth'],
  },
  'guide-car': {
    screen: 's-login',
    set: {
      '#s-login': {'data-welcome-mode': 'guide'},
      '#welcome-visual': {'data-guide-step': '2'},
      '#welcome-guide-poster': {src: '/models/passenger-hyundai-preview.png'},
    },
    show: [
      '#welcome-visual',
      '#welcome-intro',
      '#welcome-guide-signin',
      '#welcome-guide-prev',
      '#welcome-view-controls',
    ],
    hide: ['#welcome-auth'],
  },
  'guide-sum': {
    screen: 's-login',
    set: {'#s-login': {'data-welcome-mode': 'guide'}, '#welcome-visual': {'data-guide-step': '3'}},
    show: ['#welcome-visual', '#welcome-intro', '#welcome-guide-signin', '#welcome-guide-prev'],
    hide: ['#welcome-auth'],
  },
  home,
  'home-full': {
    ...home,
    fill: {...home.fill, '#sched-banner-holder': ticket},
    set: {...home.set, '#passenger-booking-dock': {'data-sheet-state': 'expanded'}},
  },
  'home-low': {...home, set: {'#passenger-booking-dock': {'data-sheet-state': 'collapsed'}}},
  search: {
    screen: 's-dest',
    fill: {'#dest-suggestions': results},
    set: {'#inp-pickup': {value: 'ул. „Железарска“ 12'}, '#inp-dropoff': {value: 'мол'}},
  },
  'search-empty': {
    screen: 's-dest',
    fill: {'#dest-suggestions': nothingFound},
    set: {'#s-dest': {'data-editing': 'dropoff'}},
  },
  pin: {
    screen: 's-pin',
    fill: {'#pin-addr': 'ул. „Железарска“ 12'},
    set: {'#pin-addr': {'data-ok': '1'}, '#btn-pin-confirm': {disabled: null}},
    show: ['#passenger-map-display'],
  },
  quote,
  'quote-alert': {
    ...quote,
    fill: {
      ...quote.fill,
      '#opt-meta':
        '<span class="alert" role="alert"><span>Маршрутът не може да се изчисли сега.</span><button class="btn btn-quiet btn-small" type="button">Опитай отново</button></span>',
    },
    hide: ['#quote-price'],
    show: [],
    set: {'#btn-order': {disabled: ''}},
  },
  'quote-stops': {
    ...quote,
    fill: {
      ...quote.fill,
      '#stops-chips': `<div class="stop"><button class="row" type="button"><i class="stop-number">1</i><b>ул. „Иван Вазов“ 23</b></button><button class="icon-btn" type="button" aria-label="Премахни спирка 1">${icon('x')}</button></div>`,
    },
  },
  searching: {
    screen: 's-searching',
    fill: {
      '#searching-symbol': icon('send'),
      '#searching-status': 'Предложихме курса на кола от твоя район. Очакваме отговор.',
      '#searching-pickup': 'ул. „Железарска“ 12',
      '#searching-dropoff': 'Мол Пловдив',
    },
  },
  ride,
  waiting,
  'ride-on': {
    ...ride,
    set: {'#s-active': {'data-phase': 'in_progress'}},
    fill: {
      ...ride.fill,
      '#act-eta-label': 'Дестинация',
      '#active-trip-distance': '2,1 км',
      '#active-destination-name': 'Мол Пловдив',
      '#act-eta': '≈ 6 мин',
      '#active-arrival-time': '14:43',
      '#active-guidance-title': 'Следва ляв завой',
      '#active-guidance-distance': '≈ 120 м',
    },
    show: ['#active-trip-distance', '#active-summary-registration', '#active-summary-car', '#active-route-guidance'],
  },
  boarding: {
    ...waiting,
    set: {
      '#s-active': {'data-phase': 'waiting', 'data-boarding': 'boarding'},
      '#boarding-experience': {'data-phase': 'boarding', 'data-arrival': 'restored'},
      '#boarding-fallback': {src: '/models/passenger-hyundai-preview.png'},
    },
    fill: {
      '#boarding-copy': 'ул. „Железарска“ 12',
      '#boarding-vehicle-number': '252',
      '#boarding-plate': 'РВ 0252 ТХ',
      '#boarding-vehicle-model': 'Hyundai Ioniq · бял',
      '#boarding-pin-digits': '4186',
      '#boarding-door-note': 'Безплатно изчакване до 5 мин.',
      '#boarding-route-destination': 'Мол Пловдив',
    },
    show: [
      '#boarding-experience',
      '#boarding-visual',
      '#boarding-registration-detail',
      '#boarding-vehicle-model',
      '#boarding-pin',
      '#boarding-door-note',
      '#boarding-route',
      '#boarding-find-vehicle',
    ],
  },
  details: {
    ...ride,
    fill: {
      ...ride.fill,
      '#active-pickup-name': 'ул. „Железарска“ 12',
      '#active-dropoff-name': 'Мол Пловдив, ул. „Перущица“ 8',
      '#drv-initial': 'Г',
      '#drv-name': 'Георги Димитров',
      '#drv-rating': '4,9 · 312 оценки',
      '#drv-car': 'Такси 252 · Hyundai Ioniq',
      '#drv-plate': 'РВ 0252 ТХ',
    },
    show: [...(ride.show ?? []), '#share-pickup-location', '#active-edit-trip-detail', '#active-ride-updates-details'],
    dialog: '#active-detail-sheet',
  },
  finder: {
    ...waiting,
    set: {...waiting.set, '#find-vehicle-dialog': {'data-signal': 'direction', 'data-own-vehicle': 'true'}},
    fill: {
      ...waiting.fill,
      '#find-vehicle-distance': '≈ 40 м',
      '#find-vehicle-instruction': 'Завърти се, докато стрелката сочи напред.',
      '#find-vehicle-number': 'Такси 252',
      '#find-vehicle-plate': 'РВ 0252 ТХ',
    },
    show: [
      ...(waiting.show ?? []),
      '#find-vehicle-arrow',
      '#find-vehicle-distance',
      '#find-vehicle-instruction',
      '#find-vehicle-registration-detail',
    ],
    hide: ['#find-vehicle-pending'],
    dialog: '#find-vehicle-dialog',
  },
  updates: {
    ...ride,
    fill: {
      ...ride.fill,
      '#ride-updates-eta': 'След 4 мин',
      '#ride-updates-phase': 'Шофьорът идва',
      '#ride-updates-plate': 'РВ 0252 ТХ',
    },
    set: {
      ...ride.set,
      '#ride-updates-dialog': {'data-has-eta': 'true', style: '--ride-progress: 0.4'},
      '#ride-updates-enable': {disabled: null},
    },
    show: [...(ride.show ?? []), '#ride-updates-vehicle'],
    dialog: '#ride-updates-dialog',
  },
  cancel: {
    ...ride,
    fill: {
      ...ride.fill,
      '#modal-holder': modal(
        '<h2>Шофьорът вече идва.</h2><button class="btn btn-main" type="button">Запази поръчката</button><button class="btn btn-danger" type="button">Отмени все пак</button>',
      ),
    },
    dialog: '.modal',
  },
  payment: {
    ...quote,
    fill: {
      ...quote.fill,
      '#modal-holder': modal(
        `<header class="dialog-head"><h2>Плащане</h2><button class="icon-btn icon-flat" type="button" aria-label="Затвори">${icon('x')}</button></header>
        <div class="choice"><button class="row" type="button" aria-pressed="true"><i class="radio"></i><span><b>В брой</b><small>На шофьора в края на курса</small></span></button>
        <button class="row" type="button" disabled><i class="radio"></i><span><b>Тракия Софтуер ООД</b><small>Свободният месечен лимит не покрива прогнозната резервация.</small></span></button></div>`,
      ),
    },
    dialog: '.modal',
  },
  chat: {
    ...ride,
    fill: {
      ...ride.fill,
      '#modal-holder': modal(
        `<form class="chat"><header class="dialog-head"><h2>Чат с шофьора</h2><button class="icon-btn icon-flat" type="button" aria-label="Затвори чата">${icon('x')}</button></header>
        <div class="chat-talk"><div class="chat-state"><p class="note"></p></div><div class="chat-box" data-i18n-skip><p class="chat-said">На светофара съм, идвам след две минути.</p><p class="chat-said chat-own">Чакам до входа на аптеката.</p></div></div>
        <div class="chat-quick"><button class="chip" type="button">Идвам след 2 минути</button><button class="chip" type="button">Чакам отвън</button><button class="chip" type="button">Изчакайте ме, моля</button><button class="chip" type="button">На входа съм</button></div>
        <div class="chat-write"><div class="field"><input aria-label="Съобщение до шофьора" placeholder="Съобщение…"></div><button class="btn btn-main">Изпрати</button></div></form>`,
      ),
    },
    dialog: '.modal',
  },
  finish: {
    screen: 's-rate',
    fill: {
      '#rate-summary': 'Курс №48213 · Георги Димитров',
      '#rate-total': '3,80 €',
      '#rate-payment-note': 'С карта или телефон на терминала, или в брой.',
    },
    set: {
      '#rate-comment-details': {open: ''},
      '#rate-stars > :nth-child(-n+4)': {class: 'on'},
      '#rate-tags > :nth-child(2)': {'aria-pressed': 'true'},
    },
  },
  menu: {
    ...home,
    screen: 's-menu',
    fill: {...home.fill, '#menu-name': 'Мария Стоянова'},
    set: {'#s-home': {'data-menu-underlay': ''}},
    show: [],
  },
  profile: {
    screen: 's-profile',
    set: {'#pr-first': {value: 'Мария'}, '#pr-last': {value: 'Стоянова'}, '#pr-email': {value: 'maria@example.com'}},
    fill: {
      '#profile-google-status': 'Няма свързан акаунт.',
      '#profile-saved-places':
        place('Дом', 'ул. „Велико Търново“ 18', 'home') + place('Работа', 'Добави адрес', 'building'),
    },
    show: ['#profile-google-begin'],
  },
  history: {
    screen: 's-history',
    fill: {
      '#history-list':
        trip('сряда, 12 август 2026 г.', '18:20', 'ул. „Железарска“ 12', 'Мол Пловдив', '3,80 €', true) +
        trip('неделя, 9 август 2026 г.', '08:05', 'ул. „Велико Търново“ 18', 'Централна гара', '4,20 €'),
    },
  },
  wallet: {
    screen: 's-wallet',
    fill: {
      '#cards-list': `<div class="row saved-card">${icon('card')}<span><b>Visa</b><small>•••• 4242</small></span><button class="link" type="button">Премахни</button></div>`,
    },
  },
  toasts: {
    ...home,
    fill: {
      ...home.fill,
      '#toasts':
        '<div class="toast">Коментарът е до 500 знака.</div><div class="toast success">Адресът е запазен.</div><div class="toast error">Изчакай да проверим точното място.</div>',
    },
  },
};

export type {Example};
