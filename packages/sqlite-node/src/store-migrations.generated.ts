// Made by `npm run registry`; never edited by hand.
import type { StoreMigrationContract } from "./store-migration-contract.ts";

/**
 * Within a store, versions start at 1 and run on without a gap from `baseline` into `migrations`:
 * "account-pool-host" has 1 to 3 as checksums, then 4 as SQL. Order matters, since later SQL
 * builds on earlier: version 3 of "web-push-node" alters `push_preferences`, which version 2
 * creates. To SQLite the `--> statement-breakpoint` lines are plain comments. Version 17 of
 * "quillmoor-host-state-database" rebuilds its queue table: the old indexes are dropped first
 * because a renamed table keeps them and their names, and `SELECT *` copies by position, so both
 * tables need the same column order.
 */
export const STORE_MIGRATIONS: Readonly<Record<string, StoreMigrationContract>> = {
  "account-pool-host": {
    baseline: [
      {
        version: 1,
        name: "account-pool",
        checksum: "126e5fb56d353f81055360235d2a429b0ee0da68e977ad6ccd3e5747e108a74e",
      },
      {
        version: 2,
        name: "codex-reset-credit-count",
        checksum: "7b9c1acc25b28d4d314dce6e76e6d1130a3a120dfb21e96cd96515d3a9fa1a2c",
      },
      {
        version: 3,
        name: "codex-account-credit-policy",
        checksum: "1845ebace2997a79afe3bf4bfbc43b541b10957bba7544c77d60cd6e2bde2291",
      },
    ],
    migrations: [
      {
        version: 4,
        name: "codex-account-human-owner",
        sql: "ALTER TABLE pool_accounts ADD COLUMN owner_actor TEXT;\nCREATE INDEX pool_account_owner ON pool_accounts (owner_actor);",
      },
    ],
  },
  "agent-bridge-host": {
    baseline: [
      {
        version: 1,
        name: "bridge-command-custody",
        checksum: "da1e4f606c4ba41fdb41314ed7b2652611c2007b449b9ee4e73464f39ff5c590",
      },
      {
        version: 2,
        name: "bridge-outbox-checkpoints",
        checksum: "82b8c3abad54cbc568db52a24e817d29aa82bc77363a9a534000fd480956ea2a",
      },
      {
        version: 3,
        name: "automation-script-custody",
        checksum: "4ead8632c3a8a0cec737e5fcc381f1d6aa59548c709f73fc35b107843ea265c6",
      },
    ],
    migrations: [
      {
        version: 4,
        name: "0001_thread_queue",
        sql: "CREATE TABLE `quillmoor_host_queue` (\n  `id` text PRIMARY KEY NOT NULL,\n  `thread_id` text NOT NULL,\n  `client_id` text NOT NULL,\n  `input_json` text NOT NULL,\n  `position` integer NOT NULL,\n  `created_at_ms` integer NOT NULL,\n  `updated_at_ms` integer NOT NULL,\n  `state` text NOT NULL,\n  `target_turn_id` text,\n  `paused_reason` text,\n  CONSTRAINT `quillmoor_host_queue_check_0` CHECK (`state` IN ('queued', 'dispatching', 'steering', 'unknown', 'delivered', 'discarded', 'closed'))\n) STRICT;\n--> statement-breakpoint\nCREATE INDEX `quillmoor_host_queue_state` ON `quillmoor_host_queue` (`state`, `thread_id`);\n--> statement-breakpoint\nCREATE INDEX `quillmoor_host_queue_turn` ON `quillmoor_host_queue` (`thread_id`, `target_turn_id`, `state`);\n--> statement-breakpoint\nCREATE INDEX `quillmoor_host_queue_order` ON `quillmoor_host_queue` (`thread_id`, `position`, `created_at_ms`);\n--> statement-breakpoint\nCREATE UNIQUE INDEX `quillmoor_host_queue_client` ON `quillmoor_host_queue` (`thread_id`, `client_id`);\n--> statement-breakpoint\nCREATE TABLE `quillmoor_input_delivery` (\n  `thread_id` text NOT NULL,\n  `client_id` text NOT NULL,\n  `native_admission` text NOT NULL,\n  `context_state` text NOT NULL,\n  `revision` integer NOT NULL,\n  PRIMARY KEY (`thread_id`, `client_id`),\n  FOREIGN KEY (`thread_id`, `client_id`) REFERENCES `quillmoor_host_queue` (`thread_id`, `client_id`) ON UPDATE NO ACTION ON DELETE NO ACTION,\n  CONSTRAINT `quillmoor_input_delivery_check_0` CHECK (`native_admission` IN ('pending', 'accepted', 'unknown', 'rejected')),\n  CONSTRAINT `quillmoor_input_delivery_check_1` CHECK (`context_state` IN ('unobserved', 'recorded'))\n) STRICT;\n--> statement-breakpoint\nCREATE TABLE `quillmoor_turn_delivery` (\n  `thread_id` text NOT NULL,\n  `turn_id` text NOT NULL,\n  `outcome` text NOT NULL,\n  `observed_at_ms` integer NOT NULL,\n  PRIMARY KEY (`thread_id`, `turn_id`),\n  CONSTRAINT `quillmoor_turn_delivery_check_0` CHECK (`outcome` IN ('completed', 'interrupted', 'failed'))\n) STRICT;",
      },
      {
        version: 5,
        name: "0002_inbox_route_projection",
        sql: "CREATE INDEX `inbox_route_projection` ON `inbox` (`route`, `seq`)\n  WHERE json_extract(`payload`, '$.event.kind') IN ('turn.started', 'item.started', 'item.completed') OR json_extract(`payload`, '$.method') = 'interaction/request';",
      },
      {
        version: 6,
        name: "0003_outbox_history_identities",
        sql: "CREATE INDEX `outbox_route_history_identities` ON `outbox` (`route`, `seq`)\n  WHERE json_extract(`payload`, '$.event.kind') IN ('turn.started', 'item.started', 'item.completed');",
      },
      {
        version: 7,
        name: "0004_history_selection_indexes",
        sql: "CREATE INDEX `inbox_history_native_id` ON `inbox` (`route`, CASE WHEN json_extract(`payload`, '$.event.kind') = 'turn.started' THEN json_extract(`payload`, '$.event.nativeTurnId') ELSE json_extract(`payload`, '$.event.item.nativeKey') END, `seq`)\n  WHERE json_extract(`payload`, '$.event.kind') IN ('turn.started', 'item.started', 'item.completed');\n--> statement-breakpoint\nCREATE INDEX `inbox_history_public_turn` ON `inbox` (`route`, json_extract(`payload`, '$.event.turnId'), `seq`)\n  WHERE json_extract(`payload`, '$.event.kind') = 'turn.started';\n--> statement-breakpoint\nCREATE INDEX `outbox_history_native_id` ON `outbox` (`route`, CASE WHEN json_extract(`payload`, '$.event.kind') = 'turn.started' THEN json_extract(`payload`, '$.event.nativeTurnId') ELSE json_extract(`payload`, '$.event.item.nativeKey') END, `seq`)\n  WHERE json_extract(`payload`, '$.event.kind') IN ('turn.started', 'item.started', 'item.completed');\n--> statement-breakpoint\nCREATE INDEX `outbox_history_public_turn` ON `outbox` (`route`, json_extract(`payload`, '$.event.turnId'), `seq`)\n  WHERE json_extract(`payload`, '$.event.kind') = 'turn.started';",
      },
      {
        version: 8,
        name: "0005_route_archive_state",
        sql: "ALTER TABLE `routes` ADD `archive_state` text DEFAULT 'active' NOT NULL;\n--> statement-breakpoint\nCREATE INDEX `commands_pending_archive` ON `commands` (`route`)\n  WHERE `method` IN ('session/archive', 'session/unarchive') AND `state` IN ('registered', 'dispatching');\n--> statement-breakpoint\nUPDATE `routes` SET `archive_state` = CASE\n  WHEN `latest`.`state` <> 'accepted' THEN 'unconfirmed'\n  WHEN `latest`.`method` = 'session/archive' THEN 'archived'\n  ELSE 'active' END\nFROM (\n  SELECT `route`, `method`, `state`, max(`rowid`) FROM `commands`\n  WHERE `method` IN ('session/archive', 'session/unarchive') AND `state` IN ('accepted', 'unknown', 'dispatching')\n  GROUP BY `route`\n) AS `latest` WHERE `latest`.`route` = `routes`.`route`;",
      },
    ],
  },
  "artifact-catalog": {
    baseline: [
      {
        version: 1,
        name: "artifact-catalog",
        checksum: "961aa1846d7ba38ec9f9e38ad91011754657ca83afc43a72ad8abbb9c15873be",
      },
    ],
    migrations: [],
  },
  "client-resources-sqlite": {
    baseline: [
      {
        version: 1,
        name: "client-resources",
        checksum: "9ffafd05e09bd83f32aeb273640c4dc231cf8fb27aa7a361f2778845e0fe2f61",
      },
    ],
    migrations: [],
  },
  "connector-configuration-store": {
    baseline: [
      {
        version: 1,
        name: "connector-configuration",
        checksum: "be4cd08429f0b717e029ff9fa474ea18c216e5d49a05a5a4a3d7c32f9060f81e",
      },
    ],
    migrations: [],
  },
  "connector-host": {
    baseline: [
      {
        version: 1,
        name: "managed-connectors",
        checksum: "c9720852baaeef7e158f570b02d56dc2bb271a152ea3ab081cacd767a86cf1ef",
      },
    ],
    migrations: [],
  },
  "desktop-client": {
    baseline: [
      {
        version: 1,
        name: "desktop-client",
        checksum: "79c2b6a974f518fddd0c35ab1fd76fc25d6a4f75d7dd6a74e73a1b2e2aac886d",
      },
    ],
    migrations: [],
  },
  "document-storage": {
    baseline: [
      {
        version: 1,
        name: "extension-records",
        checksum: "31e65ecf5383ca13381fd1a7cc766cc257893fc5e5a063ccf104c1f7d0bb3fb1",
      },
    ],
    migrations: [],
  },
  "host-recovery": {
    baseline: [
      {
        version: 1,
        name: "interrupted-turn-recovery",
        checksum: "4827ed9c9444b6f3ba1a7afccd211b76808df684c3dbb57051d7b895beaeacb2",
      },
    ],
    migrations: [],
  },
  "host-schedules": {
    baseline: [
      {
        version: 1,
        name: "conversation-schedules",
        checksum: "b2bcdbd2897f647330a81b9b33e76b9e103bd63443480e4002794d12a7b728d9",
      },
    ],
    migrations: [],
  },
  im: {
    baseline: [
      {
        version: 1,
        name: "im-switchboard",
        checksum: "e7eebadc589ba2e6bfc98930fb82d2aea39c213183bad00b1de055b6167ac3c2",
      },
      {
        version: 2,
        name: "im-programmable-routing",
        checksum: "219deecf52f2b0665f3de8f213cc2926b6433ea1f369fd401ee9afb33aaca3e1",
      },
      {
        version: 3,
        name: "im-explicit-replies",
        checksum: "c9b06bc057adc1f41c262488ee78a727aea4445d9c3658998fca51a312ca7f87",
      },
    ],
    migrations: [
      {
        version: 4,
        name: "0001_reply_attempts",
        sql: "ALTER TABLE `im_messages` ADD `reply_attempt` text;",
      },
    ],
  },
  "login-admission": {
    baseline: [
      {
        version: 1,
        name: "login-admission-policy",
        checksum: "1f38ba55afa31bdb8828af5deea61c14fd38ddf6484c7384d7321c3ea4f6e862",
      },
    ],
    migrations: [],
  },
  "mcp-apps": {
    baseline: [
      {
        version: 1,
        name: "owned-app-definitions-and-releases",
        checksum: "6647ca321e6c1b0f25769099ca147aadbc7a35dda2f3bd442896d5d8fcc3121a",
      },
    ],
    migrations: [],
  },
  "model-gateway": {
    baseline: [
      {
        version: 1,
        name: "model-gateway",
        checksum: "cc8e4be8bf6c053fb341840d10b5de0e978cee48a70c4c6a22122e2670c7987d",
      },
      {
        version: 2,
        name: "personal-keys",
        checksum: "fe26a66d826cc4b1f12fe093ef2ce532a3b7222a853ba79d781f8cdc3e8dab0c",
      },
      {
        version: 3,
        name: "execution-authority",
        checksum: "5fee4207c18973472b0a144d1feff4315471c7ebf958e56b2ec7ca9165c6153c",
      },
      {
        version: 4,
        name: "conversation-model-binding",
        checksum: "876ece337362af92ca5d4547ca12162213d4ef0823bcb1409d60248f5b571dbb",
      },
    ],
    migrations: [],
  },
  "model-usage-policy": {
    baseline: [
      {
        version: 1,
        name: "model-usage-policy",
        checksum: "3633919a205de5ffe0cc7c9a8889d52b35c3f2bcd1b536086cdc846cd536c07c",
      },
    ],
    migrations: [],
  },
  observability: {
    baseline: [
      {
        version: 1,
        name: "bounded-derived-observations",
        checksum: "d1ba4170d3913e63baced230a6568033951a43aede5e1bf0ebb05cbb70201a4b",
      },
      {
        version: 2,
        name: "bounded-query-indexes-and-domain-rollups",
        checksum: "ed5f85e95ecc68c5f5e14dacdda43bb994415b8e5659f3de32abcf4bdafb5969",
      },
      {
        version: 3,
        name: "execution-progress-and-queue-samples",
        checksum: "a6d39b6756d6378f3c03afa3277313e7c43256c01ef8adffa1e7c8ed147b2715",
      },
      {
        version: 4,
        name: "latest-component-producer-index",
        checksum: "eaad1666af3c36962cc5c423c121737d4b92e1fb02c4bc916c4f23f4af2cbfd1",
      },
      {
        version: 5,
        name: "availability-event-index",
        checksum: "c4ec9dd60e51e06178da149ca44615821f348de73552e778bfbc00ac6f89b18a",
      },
      {
        version: 6,
        name: "connection-outage-rollup",
        checksum: "90d2e16102bda7c5bb24281ccc7ef5807fc5c00340f8ee81a3faae4613226e39",
      },
    ],
    migrations: [],
  },
  "post-receipts": {
    baseline: [
      {
        version: 1,
        name: "im-channel-post-receipts",
        checksum: "9bb736cdc0726589c220d021807781bdcc0b7298ab8624a344fc87df76b3ee78",
      },
    ],
    migrations: [],
  },
  "provider-retry": {
    baseline: [
      {
        version: 1,
        name: "provider-turn-retry",
        checksum: "a494a19f43c1edc5d6582fcf00969e02a03db905437d49be3cf0a1c5917d6739",
      },
    ],
    migrations: [],
  },
  "provisional-threads": {
    baseline: [
      {
        version: 1,
        name: "thread-creation-lifecycle",
        checksum: "01ce21377b0a87a927c15ff7efb385362de5d8aa80ea768fa8d2adf7e732065a",
      },
      {
        version: 2,
        name: "creation-environment-owner",
        checksum: "5a3a262551dcef920213ab13300a3f668e8968b0f4125cf4c632189349fe47ad",
      },
    ],
    migrations: [
      {
        version: 3,
        name: "creation-catalog-evidence",
        sql: "ALTER TABLE thread_creations ADD COLUMN catalog_state TEXT CHECK (catalog_state IN ('pending', 'retired'));\nALTER TABLE thread_creations ADD COLUMN catalog_only INTEGER NOT NULL DEFAULT 0 CHECK (catalog_only IN (0, 1));",
      },
    ],
  },
  "quillmoor-host-state-database": {
    baseline: [
      {
        version: 1,
        name: "codex-host-state",
        checksum: "65d959d3c9ed80f38448907b613a37c4fd4e592311643af05bfeaf51e5e9ac3b",
      },
      {
        version: 2,
        name: "codex-bot-state",
        checksum: "052190637430a80be8c2d1aba8925672fbb90a6c145bf52700d615f7912323e4",
      },
      {
        version: 3,
        name: "vez-thread-creators",
        checksum: "060cba6e7f4ecc10b1893d67320ad6be8dca41098b49a7d24fe269375efd49fc",
      },
      {
        version: 4,
        name: "message-sender-origins",
        checksum: "77d104b1bb50a31114d8ebe8e6794151775721c9a0fdebe7312c0e953df07a60",
      },
      {
        version: 5,
        name: "durable-thread-catalog",
        checksum: "b805a34669f37e13b12d633e644320be408a97cc5589211215a06be8a3f28aff",
      },
      {
        version: 6,
        name: "token-usage-metering",
        checksum: "29cad7f68ef709daf138b7e0b801a19ebce67236bb99378023965e4bc80c21ec",
      },
      {
        version: 7,
        name: "token-usage-recovery",
        checksum: "9bf229f7faa4c828db3d2d667d1f1d4935fdd4b6d170471f389eec32a42f04b2",
      },
      {
        version: 8,
        name: "token-usage-native-counters",
        checksum: "8b2092cfd76bd75eaeccd12b954f1ad3e9e498c591e299b6f4d3106dd5cbf618",
      },
      {
        version: 9,
        name: "token-usage-query-indexes",
        checksum: "79009b088f3999bbccb9821151f4cef8f7ccfe10be55232b7debb3691d1361eb",
      },
      {
        version: 10,
        name: "token-usage-delivery-attempts",
        checksum: "c75dad4a5316d111308e091495c93cd4d1de1fc911a9aab280c8eeb5c9481d76",
      },
      {
        version: 11,
        name: "token-usage-actor-projections",
        checksum: "2677674dd0028ba06d29a9d967c026d47888b6211a69ccc7c5f9010524cda964",
      },
      {
        version: 12,
        name: "token-usage-frozen-coverage",
        checksum: "c9346a5b45d3b5e2499a15baf328212d65ac5e597f0453b5926a43a81653ecfc",
      },
      {
        version: 13,
        name: "quillmoor-host-state-owned-names",
        checksum: "fa9b93a08448ddb4253b457249ab56e7bc645965cc772189417e03fbbf8bc315",
      },
      {
        version: 14,
        name: "quillmoor-host-bot-owned-names",
        checksum: "366b188436c098c4de751f532d98b27fc478f605c4379e88848ed51dfab0d716",
      },
      {
        version: 15,
        name: "immutable-execution-leases",
        checksum: "c064c80a04dda62a8056c4f4b8f74f1f8ee5337a25aa55a96fa0bf9dc24211dc",
      },
      {
        version: 16,
        name: "execution-boot-clock",
        checksum: "1d69846bc0c1c5ee5998edf563087f9f74933139eafc7f35194095b819c58ac0",
      },
    ],
    migrations: [
      {
        version: 17,
        name: "input-delivery-lifecycle",
        sql: "ALTER TABLE quillmoor_host_queue RENAME TO quillmoor_host_queue_v16;\nDROP INDEX quillmoor_host_queue_order;\nDROP INDEX quillmoor_host_queue_state;\nCREATE TABLE quillmoor_host_queue (\n  id TEXT PRIMARY KEY NOT NULL,\n  thread_id TEXT NOT NULL,\n  client_id TEXT NOT NULL,\n  input_json TEXT NOT NULL,\n  position INTEGER NOT NULL,\n  created_at_ms INTEGER NOT NULL,\n  updated_at_ms INTEGER NOT NULL,\n  state TEXT NOT NULL CHECK (state IN ('queued', 'dispatching', 'steering', 'unknown', 'delivered', 'discarded', 'closed')),\n  target_turn_id TEXT,\n  paused_reason TEXT,\n  UNIQUE (thread_id, client_id)\n) STRICT;\nINSERT INTO quillmoor_host_queue SELECT * FROM quillmoor_host_queue_v16;\nDROP TABLE quillmoor_host_queue_v16;\nCREATE INDEX quillmoor_host_queue_order ON quillmoor_host_queue (thread_id, position, created_at_ms);\nCREATE INDEX quillmoor_host_queue_state ON quillmoor_host_queue (state, thread_id);\nCREATE INDEX quillmoor_host_queue_turn ON quillmoor_host_queue (thread_id, target_turn_id, state);\nCREATE TABLE quillmoor_input_delivery (\n  thread_id TEXT NOT NULL,\n  client_id TEXT NOT NULL,\n  native_admission TEXT NOT NULL CHECK (native_admission IN ('pending', 'accepted', 'unknown', 'rejected')),\n  context_state TEXT NOT NULL CHECK (context_state IN ('unobserved', 'recorded')),\n  revision INTEGER NOT NULL,\n  PRIMARY KEY (thread_id, client_id),\n  FOREIGN KEY (thread_id, client_id) REFERENCES quillmoor_host_queue (thread_id, client_id)\n) STRICT;\nCREATE TABLE quillmoor_turn_delivery (\n  thread_id TEXT NOT NULL,\n  turn_id TEXT NOT NULL,\n  outcome TEXT NOT NULL CHECK (outcome IN ('completed', 'interrupted', 'failed')),\n  observed_at_ms INTEGER NOT NULL,\n  PRIMARY KEY (thread_id, turn_id)\n) STRICT;\nINSERT INTO quillmoor_input_delivery (thread_id, client_id, native_admission, context_state, revision)\nSELECT thread_id, client_id,\n  CASE WHEN state IN ('steering', 'delivered') THEN 'accepted'\n       WHEN state IN ('dispatching', 'unknown') THEN 'unknown'\n       ELSE 'pending' END,\n  'unobserved', 1\nFROM quillmoor_host_queue;",
      },
    ],
  },
  "quillmoor-message-attachments": {
    baseline: [
      {
        version: 1,
        name: "codex-message-attachments",
        checksum: "51cfe3ee39a2ca1447d2e457f9a9d07abe3ef757e57f7d8a85a6a53a398405cb",
      },
      {
        version: 2,
        name: "quillmoor-message-attachments-owned-names",
        checksum: "4b56aefc8fe5428ed8abbb335558e7db2ed0b9b09d67ca67642c5907011c05f5",
      },
    ],
    migrations: [],
  },
  "remote-browser": {
    baseline: [
      {
        version: 1,
        name: "browser-resources-metadata-retirements",
        checksum: "9dcded6959c1a3eed6167b4be51039d9cb4e6ce7b4f1e470ea38c75f919ef233",
      },
    ],
    migrations: [
      {
        version: 2,
        name: "0001_tearful_wild_child",
        sql: "CREATE TABLE `browser_retirement_identities` (\n  `owner` text NOT NULL,\n  `kind` text NOT NULL,\n  `id` text NOT NULL,\n  `key` text NOT NULL,\n  PRIMARY KEY (`owner`, `kind`, `id`, `key`)\n) STRICT;\n--> statement-breakpoint\nINSERT INTO `browser_retirement_identities` (`owner`, `kind`, `id`, `key`)\nSELECT DISTINCT `retired`.`owner`, 'page', `element`.`value`, `retired`.`key`\nFROM `browser_retirements` AS `retired`, json_each(`retired`.`value`, '$.pageIds') AS `element`;\n--> statement-breakpoint\nINSERT INTO `browser_retirement_identities` (`owner`, `kind`, `id`, `key`)\nSELECT DISTINCT `retired`.`owner`, 'tab', `element`.`value`, `retired`.`key`\nFROM `browser_retirements` AS `retired`, json_each(`retired`.`value`, '$.tabIds') AS `element`;\n--> statement-breakpoint\nINSERT INTO `browser_retirement_identities` (`owner`, `kind`, `id`, `key`)\nSELECT `owner`, 'lease', json_extract(`value`, '$.lease'), `key` FROM `browser_retirements`;",
      },
      {
        version: 3,
        name: "0002_busy_nightmare",
        sql: "CREATE TABLE `browser_presentations` (\n  `key` text PRIMARY KEY NOT NULL,\n  `owner` text NOT NULL,\n  `value` text NOT NULL\n) STRICT;",
      },
      {
        version: 4,
        name: "0003_jazzy_baron_zemo",
        sql: "CREATE TABLE `browser_operations` (\n  `key` text PRIMARY KEY NOT NULL,\n  `owner` text NOT NULL,\n  `value` text NOT NULL\n) STRICT;",
      },
    ],
  },
  "ssh-connection-store": {
    baseline: [
      {
        version: 1,
        name: "ssh-connections",
        checksum: "f79b2459ff776bd5cb67b90a811d8dd049630a725cc05211f4f3bf824eee0bc1",
      },
      {
        version: 2,
        name: "ssh-user-version",
        checksum: "4bec57a3df39f7a25a2561c539cc2f383e87896cc604da7579691b2dd25a3467",
      },
    ],
    migrations: [],
  },
  tasks: {
    baseline: [
      {
        version: 1,
        name: "tasks-rows",
        checksum: "6cc4a5e739b48d1be9d0dcad94e4148b0e13940566e5303ac3b9314c1c2fd663",
      },
      {
        version: 2,
        name: "task-properties-and-members",
        checksum: "8f5903dbb3e0bc72bb27dbce393ec15c24ad4c9bba047e771b65dd0e59fb653e",
      },
      {
        version: 3,
        name: "member-profile-identity",
        checksum: "c8eb1e472a590972691f479ced7e04726c8e5e9941743e2f0357208dda26936e",
      },
      {
        version: 4,
        name: "task-kinds-acceptance-and-events",
        checksum: "11926054ef927b5fdb258c252fdf342d81fa22116b02c04666f186c4dd523582",
      },
      {
        version: 5,
        name: "task-archive",
        checksum: "b0e0917ad31000cd24449b5fd3209aa836ba2cf2863c88a949cacd8ea105603a",
      },
    ],
    migrations: [],
  },
  "thread-catalog": {
    baseline: [
      {
        version: 1,
        name: "thread-catalog",
        checksum: "ef9c66159bde99de05e032f95b36dc1a3aa9a91d6b9072a1dbff25b116c4d08f",
      },
    ],
    migrations: [
      {
        version: 2,
        name: "0001_messy_bromley",
        sql: "CREATE TABLE `quillmoor_catalog_sync` (\n  `archived` integer PRIMARY KEY,\n  `last_success_ms` integer,\n  `watermark` real,\n  `last_full_ms` integer,\n  `state` text NOT NULL,\n  CONSTRAINT `quillmoor_catalog_sync_check_0` CHECK (`archived` IN (0, 1)),\n  CONSTRAINT `quillmoor_catalog_sync_check_1` CHECK (`state` IN ('syncing', 'ready', 'error'))\n) STRICT;\n--> statement-breakpoint\nCREATE TABLE `quillmoor_thread_catalog` (\n  `thread_id` text PRIMARY KEY NOT NULL,\n  `metadata_json` text NOT NULL,\n  `updated_at` real NOT NULL,\n  `archived` integer NOT NULL,\n  `observed_at_ms` integer NOT NULL,\n  `revision` integer NOT NULL,\n  `deleted` integer DEFAULT 0 NOT NULL,\n  CONSTRAINT `quillmoor_thread_catalog_check_0` CHECK (`archived` IN (0, 1)),\n  CONSTRAINT `quillmoor_thread_catalog_check_1` CHECK (`deleted` IN (0, 1))\n) STRICT;\n--> statement-breakpoint\nCREATE INDEX `quillmoor_thread_catalog_recency`\n  ON `quillmoor_thread_catalog` (`archived`, `deleted`, `updated_at` DESC, `thread_id`);",
      },
    ],
  },
  "thread-identity-database": {
    baseline: [
      {
        version: 1,
        name: "thread-identity",
        checksum: "457eb5836c24a46a0f84d2d4e8214f62b90d3073d704e83e8d817f2bcbec16bc",
      },
      {
        version: 2,
        name: "immutable-execution-leases",
        checksum: "c064c80a04dda62a8056c4f4b8f74f1f8ee5337a25aa55a96fa0bf9dc24211dc",
      },
      {
        version: 3,
        name: "execution-boot-clock",
        checksum: "1d69846bc0c1c5ee5998edf563087f9f74933139eafc7f35194095b819c58ac0",
      },
    ],
    migrations: [],
  },
  "token-usage-cache": {
    baseline: [
      {
        version: 1,
        name: "isolated-token-usage",
        checksum: "ce57d49fd0b08ec9fe197fa966e2546bedcec0fffdbea3fa190cdee764eec497",
      },
      {
        version: 2,
        name: "token-usage-thread-query-index",
        checksum: "dac8fcd36cfde4cade197ff6a6f9664f236275a7e4500fa7f7093fadbd545e19",
      },
      {
        version: 3,
        name: "rollout-derived-cache-v1",
        checksum: "c1def963c9f371fd2affcf7d9f656442d1d2914e7b81a616040bdb1959454e39",
      },
      {
        version: 4,
        name: "rollout-derived-gap-index",
        checksum: "4a8f364409c8546cca1b7557ec16c46b5258d7659ea397372355c966bc48e8bd",
      },
      {
        version: 5,
        name: "rollout-retained-gap-incidents",
        checksum: "4e170a26bafd3dece4e29b92f4c60ee4bcff0cc6140525ae5ab24f75559b4ee2",
      },
      {
        version: 6,
        name: "rollout-retained-settlement-evidence",
        checksum: "318b050bebe4dc9258190fd1c7a80b3e42214543d5cb1a476978627311b59b9d",
      },
      {
        version: 7,
        name: "rollout-source-recency-index",
        checksum: "86608bc5cae29825d630517fe3fe41c06d52cc7b58e8ded76afca60e7feb328a",
      },
    ],
    migrations: [],
  },
  "token-usage-retained": {
    baseline: [
      {
        version: 1,
        name: "retained-native-usage-evidence",
        checksum: "c949b5750d1a6aeaed5071e79a0d49439092b3f05c26697237204237941518db",
      },
    ],
    migrations: [],
  },
  "token-usage-state-database": {
    baseline: [
      {
        version: 1,
        name: "isolated-token-usage",
        checksum: "ce57d49fd0b08ec9fe197fa966e2546bedcec0fffdbea3fa190cdee764eec497",
      },
      {
        version: 2,
        name: "token-usage-thread-query-index",
        checksum: "dac8fcd36cfde4cade197ff6a6f9664f236275a7e4500fa7f7093fadbd545e19",
      },
      {
        version: 3,
        name: "token-usage-source-recency-index",
        checksum: "86608bc5cae29825d630517fe3fe41c06d52cc7b58e8ded76afca60e7feb328a",
      },
    ],
    migrations: [
      {
        version: 4,
        name: "token-usage-open-gap-thread-index",
        sql: "CREATE INDEX token_usage_gaps_open_thread ON token_usage_gaps (server_id, thread_id) WHERE ends_ms IS NULL;\nDELETE FROM token_usage_gaps WHERE ends_ms IS NOT NULL;",
      },
    ],
  },
  "transcript-read-cache": {
    baseline: [
      {
        version: 1,
        name: "disposable-transcript-projection",
        checksum: "ba227ddd38ef37fdc262309a7f2946d7a6e5090eb7761b90da726baf0b6526af",
      },
    ],
    migrations: [],
  },
  "ui-preferences-store": {
    baseline: [
      {
        version: 1,
        name: "ui-preferences",
        checksum: "eda8e79401f471ef78092db7cbeff6c9c8ef9d03d74146f942518208e00b194f",
      },
    ],
    migrations: [],
  },
  "web-push-node": {
    baseline: [
      {
        version: 1,
        name: "web-push-subscriptions-and-outbox",
        checksum: "0f0276430c232221ac516dbf8843f49bc962913beee14c89908d468d368b1989",
      },
    ],
    migrations: [
      {
        version: 2,
        name: "notification-destinations",
        sql: "ALTER TABLE push_devices ADD COLUMN target TEXT;\nALTER TABLE push_devices ADD COLUMN enabled INTEGER NOT NULL DEFAULT 1;\nCREATE TABLE push_preferences (actor_id TEXT PRIMARY KEY, enabled INTEGER NOT NULL) STRICT;",
      },
      {
        version: 3,
        name: "notification-default-decisions",
        sql: "ALTER TABLE push_preferences ADD COLUMN defaults_blocked INTEGER NOT NULL DEFAULT 0;\nUPDATE push_preferences SET defaults_blocked = 1 WHERE enabled = 0;\nCREATE TABLE push_default_decisions (\n  actor_id TEXT NOT NULL, policy_id TEXT NOT NULL, PRIMARY KEY (actor_id, policy_id)\n) STRICT;\nCREATE TABLE push_target_opt_outs (\n  actor_id TEXT NOT NULL, target_key TEXT NOT NULL, PRIMARY KEY (actor_id, target_key)\n) STRICT;",
      },
    ],
  },
  "zavirari-vad-uziru-store": {
    baseline: [
      {
        version: 1,
        name: "employee-git-credentials",
        checksum: "7005ce23a1f555ebeb61011bd678362dae8cb4a5a2bf2101e6154866be9f3ef6",
      },
    ],
    migrations: [],
  },
  "ziv-consumer-receipts": {
    baseline: [
      {
        version: 1,
        name: "ziv-consumer-receipts",
        checksum: "11518a50f97ae934da1944965c58f52ee660ad5f54aec10b23b3ab48fdc82946",
      },
    ],
    migrations: [],
  },
  "ziv-execution-authority": {
    baseline: [
      {
        version: 1,
        name: "executions",
        checksum: "66ae0c0038bc6243136882be04813dc592a2285e1469cabcae8aa16cf6976eb2",
      },
    ],
    migrations: [],
  },
  "ziv-session-routing": {
    baseline: [
      {
        version: 1,
        name: "session-routing",
        checksum: "6c4b3092a695560f61f9ed23020358cc2a41bdbd5d03b77614e616248875dc6e",
      },
    ],
    migrations: [],
  },
};
