#include "KRModels/AppFoundation/Constants.h"

#include <sstream>

namespace kestovane {

namespace {

// The order and the repetitions are part of what the system's profiles hold.
constexpr const char* names =
    // long-standing
    "com net org info biz edu gov mil int name pro aero coop museum "
    // countries
    "ac ad ae af ag ai al am ao aq ar as at au aw ax az ba bb bd be bf bg bh bi bj bm bn bo bq br bs bt bv "
    "bw by bz ca cc cd cf cg ch ci ck cl cm cn co cr cu cv cw cx cy cz de dj dk dm do dz ec ee eg er es et "
    "eu fi fj fk fm fo fr ga gb gd ge gf gg gh gi gl gm gn gp gq gr gs gt gu gw gy hk hm hn hr ht hu id ie "
    "il im in io iq ir is it je jm jo jp ke kg kh ki km kn kp kr kw ky kz la lb lc li lk lr ls lt lu lv ly "
    "ma mc md me mg mh mk ml mm mn mo mp mq mr ms mt mu mv mw mx my mz na nc ne nf ng ni nl no np nr nu nz "
    "om pa pe pf pg ph pk pl pm pn pr ps pt pw py qa re ro rs ru rw sa sb sc sd se sg sh si sj sk sl sm sn "
    "so sr ss st sv sx sy sz tc td tf tg th tj tk tl tm tn to tr tt tv tw tz ua ug uk us uy uz va vc ve vg "
    "vi vn vu wf ws ye yt za zm zw "
    // newer, and reserved
    "xyz top site online club vip work shop ltd live app tech store fun space website cloud icu best blog "
    "art dev company email group guru life love media news social solutions today world design agency "
    "digital finance games health host law marketing money network pizza software studio systems team video "
    "wiki zone academy accountant actor agency airforce apartments army art associates attorney auction "
    "audio band bargains beer bible bid bike bingo boutique builders business cab cafe camera camp capital "
    "cards care careers cash casino catering center charity chat cheap church city claims cleaning clinic "
    "clothing coach codes coffee community company computer condos construction consulting contractors cool "
    "coupons credit creditcard cruises dance dating deals degree delivery democrat dental diamonds directory "
    "discount doctor dog domains education engineer engineering enterprises equipment estate events exchange "
    "expert exposed express fail faith farm finance financial fish fitness flights florist flowers football "
    "forsale foundation fund furniture futbol gallery gift gifts gives glass gmbh gold golf graphics gripe "
    "guide guitars guru healthcare hockey holdings holiday homes horse hospital house immo immobilien "
    "industries institute insure international investments jewelry kaufen kitchen land lawyer lease legal "
    "life lighting limited limo loans lotto love ltd maison management market marketing mba media memorial "
    "moda money mortgage movie navy network news ninja partners parts party photography photos pictures "
    "pizza place plumbing plus productions properties pub recipes red rehab reise reisen rentals repair "
    "report republican rest reviews rip rocks run sale sarl school schule services shoes singles soccer "
    "social software solar solutions studio style supplies supply support surgery systems tax taxi team "
    "technology tennis theater tienda tips tires today tools tours town toys training university vacations "
    "ventures viajes video villas vin vision voyage watch wine works world wtf zone arpa root example "
    "invalid localhost test "
    // in their own scripts
    "中国 中國 网络 公司 移动 الجزائر مصر السعودية ไทย рф срб укр 香港 台湾 台灣 мон ابوظبي الاردن বাংলা ভারত भारतम् "
    "भारोत "
    "بھارت ڀارت ભારત இந்தியா ایران ישראל المغرب امارات پاکستان قطر سودان تونس فلسطين سورية ไทย გე ελ հայ қаз "
    "भारत भारोत ਭਾਰਤ ভারত भारतम् ભારત भारत ایران عراق الاردن سوريا السعودية বাংলা ";

} // namespace

const std::vector<std::string>& Constants::tldsConnectOnDemandConnection() {
    static const std::vector<std::string> suffixes = [] {
        std::vector<std::string> all;
        std::istringstream words(names);
        for (std::string word; words >> word;) all.push_back("." + word);
        return all;
    }();
    return suffixes;
}

} // namespace kestovane
