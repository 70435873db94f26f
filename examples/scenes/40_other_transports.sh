#!/usr/bin/env bash
# NetBIOS, SPX and LU 6.2
source examples/scenes/stage
start_queue_manager --netbios QM1 --spx 5E86 --lu62 QM1 ORDERS
echo "It also listens on local links, which stand in for these three networks and reach no other machine."

export KXNAME=SHOP
for channel in CH/NETBIOS/QM1 'CH/SPX/1(5E86)' CH/LU62/LOCAL.LU/MODE/QM1; do
  printf '\nKXSERVER=%s\n' "$channel"
  KXSERVER=$channel "$programs/first_message" ORDERS "one more espresso"
done
